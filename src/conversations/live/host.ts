import type { LongPlan } from '../../plans/records.ts';
import type { Draft } from '../record/draft.ts';
import type { ChatMessage, ConversationState } from '../records.ts';
import type { LiveChat } from './chat.ts';
import type { QueueEntry } from './turn.ts';

/**
 * The names under which a chat is stored here and there; they are not interchangeable.
 * An agent's chat has its conversation id for all of them, and null (`doneLine`: empty) before its first save.
 */
export interface ChatKeys {
  /** In a turn's request, a delivery and the key of the recovery copy: "__zuv_manager__", "__zuv_loops__". */
  turn: string | null;
  /** In front of the keys of its done lines: "zuv" for the manager, empty for the loop agent. */
  doneLine: string;
  /** Counts the repairs of its replies: "zuv" for the manager, "loops" for the loop agent. */
  repairs: string;
  /** In `_lineaEspera`, and when an old batch goes back to its queue: "__zuv__", "__loops__". */
  queue: string | null;
}

/** What a save must find again before it counts. */
export interface ChatProof {
  /** A message with this `appRk`. */
  line?: string;
  /** The turn's tasks, which the panel holds in `_turnTaskUsers`, still pending. */
  tasks?: boolean;
  /** Each by its `_qid`, with the same JSON text. */
  messages?: ChatMessage[];
}

/** What a cut reply has already done, kept for its continuation across a restart. */
export interface PendingContinuation {
  acts: string[];
  /** Directive keys. */
  dirs: string[];
}

/** What the stuck watch has spent on the chat's task. */
export interface StuckBudget {
  /** Silent restarts. */
  avisos: number;
  /** Questions to the judge. */
  juicios: number;
  dicho: boolean;
}

/** What a running turn tells of itself; an empty text or an absent list is no news. */
export interface TurnNews {
  summary: string;
  /** Display names, the turn's own first. An empty list says that none did any work. */
  models?: string[];
}

/** Where a turn shows itself. */
export interface ChatScreen {
  /** Below the others: a message that the history has just got, or a notice that it never gets. */
  draw(message: ChatMessage): void;
  /** One that the history has lost. */
  undraw(message: ChatMessage): void;
  /** A drawn message shows the lines that it has now: its done line, and that of a task that goes on. */
  drawLines(message: ChatMessage): void;
  /** Below a drawn reply, as long as the panel shows it: it may break a rule. A reply has one such warning, the first. */
  warn(message: ChatMessage, issue: string): void;
  /** Likewise: it may rest on something that nobody has checked. One such warning, too. */
  doubt(message: ChatMessage, issue: string): void;
  /**
   * A message that comes while this is set waits in the queue. Setting it is also a sign of life, and ends the panel's
   * wait for tokens.
   */
  setBusy(busy: boolean): void;
  /**
   * The sign that a turn works, in which the progress of `reqId` appears. `task` sizes its estimate; without it the
   * estimate goes on from where it stood when the page ended.
   */
  showStatus(reqId: string, task?: string): void;
  showNews(news: TurnNews): void;
  /** Between two tries of a task: why it rests, and when the next one comes. Takes that away once the wait is over. */
  showRest(): void;
  /** The user has stopped the turn, which has not ended yet. */
  showStopping(): void;
  /** No more progress of this request. It says nothing of a later one, whose sign may stand there by now. */
  clearProgress(reqId: string): void;
  clearStatus(): void;

  /** A message that waits, below all others, with its buttons. */
  drawQueued(entry: QueueEntry): void;
  /** Its buttons rest while it is being saved into the history. */
  lockQueued(entry: QueueEntry, locked: boolean): void;
  /** It waits no more, and stands above those that do. */
  releaseQueued(entry: QueueEntry): void;
  removeQueued(entry: QueueEntry): void;
  /** Its words have changed. */
  redrawQueued(entry: QueueEntry): void;

  /** That everything automatic was stopped, and why. The same line again only counts up. */
  showStopLine(text: string): void;
  /** Puts the cursor into the composer, if this is the chat that the user last used. */
  focus(): void;
}

/**
 * All that differs between an agent's chat, the manager's and the loop agent's, so that one pipeline serves the three.
 * An agent's lives in the conversation store; the other two live in page storage and answer without waiting.
 * A host holds no state: it looks at its panel each time, for the panel may show another chat by then.
 */
export interface ChatHost extends ChatScreen {
  readonly panel: LiveChat;
  keys(): ChatKeys;
  /** The live list, never a copy. */
  history(): ChatMessage[];
  /** False once the panel is discarded, or is no longer the manager's or the loop agent's. */
  isCurrent(): boolean;

  /** Where its turns work; nothing for a chat that has no folder of its own. */
  folder(): string | undefined;
  /** What the turn that is about to begin runs on, also a card's that an agent borrows; null for the application's. */
  takeModel(): string | null;
  /** Only the manager's turns have one. */
  readonly mode?: 'manager';
  /** The directives that its agent may give; without a list, all of them. */
  readonly directives?: readonly string[];
  /** What the application tells in every request, before the rules. It may take seconds, and never rejects. */
  context(): Promise<string>;

  /** Whether the card is this chat's to work on. The manager has those whose agent is gone, or that never had one. */
  isAgentOf(card: { agentConvId?: string }): boolean;
  /** Only the manager works on its cards as a group, so its messages need not name them. */
  readonly cardGroup?: {
    /** The group begins anew with what it may spend. */
    kbResetZuvNudge(): void;
    /** One of its cards is done: the others rest no longer. */
    renew(): void;
  };

  /** What the composer holds. */
  draft(): Draft;
  clearDraft(): void;

  /** Keeps the user's choice, which stands in the panel, with the chat. */
  saveModel(): void;

  /**
   * Whether the store took it, which is not yet to say that it is on disk. Neither save throws or rejects, and either
   * drops the chat's recovery copy once the message in it (`checkpointIn`) is stored: until then each start finds a
   * stopped chat.
   */
  save(): boolean | Promise<boolean>;
  /** True only after it was read back. */
  saveProven(proof: ChatProof): boolean | Promise<boolean>;
  saveQueue(): boolean;
  /** After the first save of a new chat: its name gets into the layout, and into the composer. */
  saveLayout(): void;

  /** The stored mark of a stop alone; `isUserStopped` also looks at the panel and at a recovery copy. */
  hasStopMark(): boolean;
  /** An agent's mark reaches the disk with the next save of its chat. */
  setStopMark(stopped: boolean): void;
  /** Stores the mark by itself, as it stands. True once that is on disk; a new chat takes it along in its first save. */
  saveStopMark(): boolean | Promise<boolean>;

  /** How the chat's last turn ended, as it was stored; empty when nothing is known. */
  state(): ConversationState | '';
  /** An agent's plan, budget and running task reach the disk with the next save of its chat. */
  plan(): LongPlan | undefined;
  setPlan(plan: LongPlan | undefined): void;
  stuckBudget(): StuckBudget;
  setStuckBudget(budget: StuckBudget): void;
  /** What the agent said goes on after its reply; null when that has ended. */
  setRunningTask(state: string | null): void;
  /** A new task of the user accepts what was done before. */
  acceptEarlierLines(): void;

  pendingContinuation(): PendingContinuation | null;
  /** Null ends it. An agent's reaches the disk with the next save of its chat. */
  setPendingContinuation(next: PendingContinuation | null): void;

  /** A closing note as this chat says it: the manager has no ▶ to press. */
  word(note: string): string;
}
