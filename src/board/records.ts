import type { ModelId } from '../accounts/records.ts';
import type { CardPriority } from '../conversations/card-fields.ts';
import type { DeliveredCard } from '../conversations/reply-fields.ts';
import type { TaskKey } from '../conversations/task-fields.ts';
import type { CountingPlan } from '../plans/records.ts';

export type RunState = 'idle' | 'running' | 'done';

/** What the editor writes, on a card and on a template alike. Owner: board. A text that is not set is empty. */
export interface CardFields {
  title: string;
  /** HTML. */
  content: string;
  /** The pictures of `content` in document order; a data URL stays whole. */
  images: { path: string }[];
  priority: CardPriority;
  /** Empty or absent: the application's model. */
  model?: ModelId | '';
  /** The card's agent, also written by cards when Play chooses one. Without a living chat the manager drives it. */
  agentConvId: string;
  agentTitle: string;
  workspaceId: string;
  workspaceName: string;
  /** Stamped by whoever changes the card. */
  updatedAt: number;
}

/** A card to make others of. It has no column and is never run. */
export interface CardTemplate extends CardFields {
  id: string;
  createdAt: number;
}

/** The agent's question that the card waits on. */
export interface CardWait {
  /** The waiting task. */
  owner?: TaskKey;
  /** A wait of another execution does not count; one stored without this field always does. */
  executionId?: string | null;
  reason: string;
  /** The card's `noAutoRecover` before the wait. */
  priorNoAutoRecover?: boolean;
}

/** The answer shown on a card, and the key of its line in the chat: at most one of `rkPend` and `rk`. */
export interface CardAnswer {
  /** Plain text, never markup. */
  text: string;
  at?: number;
  /** The text was cut at its cap. */
  cortada?: boolean;
  /** Attached while the card was parked: the only readable copy, so Play keeps it. */
  aparcada?: boolean;
  /** The execution that gave it. */
  exec?: string | null;
  /** The line is not yet known to be on disk. */
  rkPend?: string;
  rkPendAt?: number;
  /** Owner: board, which turns `rkPend` into this once the line is on disk. */
  rk?: string;
}

/** Proof of a verified close. It holds only while it names the card's present text, execution, agent and request. */
export interface CompletionReceipt extends Omit<DeliveredCard, 'answer'> {
  /** The `_qid` of the delivery message on disk. */
  deliveryMessageId?: string;
}

/** How far a card's countable task has come. The count starts again when the task's text or the execution changes. */
export interface CardCountingPlan extends CountingPlan {
  /** The task that was counted: title, ": ", plain text of the content. */
  origen: string;
  executionId?: string | null;
}

/** A card. It is changed in place: a running turn knows its card by identity. */
export interface KanbanCard extends CardFields {
  // Owner: board.
  id: string;
  createdAt: number;
  /** "zuv": made by an agent's directive. */
  createdBy: 'user' | 'zuv';
  /** Where the card was last put. Only a hint: `cardOrder` decides its place. */
  column: string;

  // Owner: board (parking).
  /** When it was parked; with this stamp it counts as parked wherever it stands. */
  aparcadaEn?: number;
  /** Parked in place, on a board without a review column. */
  paraRevisarAqui?: boolean;
  /** Found on boards of earlier versions; the start-up sweep parks such a card and removes the mark. */
  reviewParked?: boolean;
  /** What the user has to review. */
  revisarMotivo?: string;

  // Owner: cards (play and stop).
  /** Also set by the board's moves and at the end of a turn. The column, not this, says whether a card is done. */
  runState: RunState;
  /** New on every Play. */
  executionId?: string;
  /** The live turn that works the card: bound by turns and manager, cleared at every start-up. */
  runReqId?: string | null;
  /** Stopped by the user: no turn takes the card until the next Play. */
  paradaPorTi?: boolean;

  // Owner: cards (the watchdog).
  /** Nudges spent since the last rest. */
  nudgeCount?: number;
  /** The card rests until then; 0 when it does not. */
  nudgeAfter?: number;
  restCount?: number;
  /** Requests to close the card sent in this run. */
  cierreCount?: number;
  verifyCount?: number;
  /** No automatic turn may start for it. Also set by turns and outcome. */
  noAutoRecover?: boolean;
  /** Its review line is still to be written in its chat. Set by whoever parks it. */
  lineaRevisarPendiente?: boolean;
  /** That pending line does not hold the chat's queue. */
  _lineaNoBloquea?: boolean;

  // Owner: outcome.
  waitingForUser?: CardWait;
  /** Null on a duplicate. Cards writes it too, at a verified close and with a review line. */
  doneAnswer?: CardAnswer | null;
  completionProgress?: CardCountingPlan;
  completionReceipt?: CompletionReceipt;
  /** Nothing sets it; a verified close removes it from a stored card. */
  claimedDone?: boolean;
}

/** Owner: board. */
export interface BoardColumn {
  /** Every board has "waiting", "progress", "review" and "done". */
  id: string;
  title: string;
  color: string;
  /** Shows `title` although its id is a fixed one. */
  tituloPropio?: boolean;
}

/** Owner: board. */
export interface Board {
  id: string;
  name: string;
  cols: BoardColumn[];
  /** Column id to card ids. Decides each card's place and lists every card exactly once. */
  cardOrder: Record<string, string[]>;
  cards: Record<string, KanbanCard>;
  /** The column migration has made its first pass. */
  kbCols22?: boolean;
  /** The General board: built on request from the real boards' own columns and cards, never stored. */
  virtual?: true;
}

/** The whole board, as normalization leaves it. Owner: board. */
export interface BoardDocument {
  boards: Board[];
  templates: CardTemplate[];
  /** A board's id, or "__all__" for the General board. */
  activeId: string;
  version: 3;
  /** The generation on disk that this copy rests on. */
  rev?: number;
  /** Given by the store at the first save; tells this folder's board from another folder's. */
  docId?: string;
  /** The trash: card id to the ms of its deletion. */
  tombstones?: Record<string, number>;
  /** Card id to the ms of its first purge. */
  purgadas?: Record<string, number>;
}

/**
 * The whole board, as the store accepts and answers it: only this much is checked, and the rest may be of any earlier
 * version.
 */
export interface StoredBoardDocument {
  boards: { id: string; cards?: Record<string, Record<string, unknown>>; [field: string]: unknown }[];
  tombstones?: Record<string, unknown>;
  [field: string]: unknown;
}

/** `json` is the text of a board, or of a layout when it is marked `_zuvUi`. */
export interface UndoPhoto {
  at: number;
  json: string;
}

/** What a card's run indicator shows. */
export interface CardPhase {
  fase: 'trabaja' | 'cola' | 'espera' | 'ninguna';
  /** Why it waits; empty in the other phases. */
  motivo: '' | 'turno' | 'tuya' | 'nueva' | 'sinagente' | 'parado' | 'descanso';
  /** When the next attempt is promised; 0 when none is. */
  hasta: number;
}
