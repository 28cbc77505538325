import type { ModelId } from '../../accounts/records.ts';
import type { ChatMessage } from '../records.ts';
import type { ChatPanel, LiveChat } from './panel.ts';

/**
 * The names under which a chat is stored here and there; they are not interchangeable.
 * An agent's chat has its conversation id for all of them, and null (`doneLine`: empty) before its first save.
 */
export interface ChatKeys {
  /** In a turn's request, a delivery and the key of the recovery copy: "__zuv_manager__", "__zuv_loops__". */
  turn: string | null;
  /** In front of the keys of its done lines: "zuv" for the manager, empty for the loop agent. */
  doneLine: string;
  /** In `_lineaEspera`, and when an old batch goes back to its queue: "__zuv__", "__loops__". */
  queue: string | null;
}

/** What a save must find again before it counts. */
export interface ChatProof {
  /** A message with this `appRk`. */
  line?: string;
  /** The turn's tasks, still pending. Only an agent's chat checks this; the others list them in `messages`. */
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

/** What a running turn tells of itself; an empty text or an absent list is no news. */
export interface TurnNews {
  summary: string;
  /** Display names, the turn's own first. An empty list says that none did any work. */
  models?: string[];
}

/** Where a turn shows itself. */
interface ChatScreen {
  /** A message that the history has just got, below the others. */
  draw(message: ChatMessage): void;
  /** A message that comes while this is set waits in the queue. */
  setBusy(busy: boolean): void;
  /** The sign that a turn works, in which the progress of `reqId` appears. `task` sizes its estimate. */
  showStatus(reqId: string, task: string): void;
  showNews(news: TurnNews): void;
  /** The user has stopped the turn, which has not ended yet. */
  showStopping(): void;
  /** No more progress of this request. It says nothing of a later one, whose sign may stand there by now. */
  clearProgress(reqId: string): void;
  clearStatus(): void;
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
  takeModel(): ModelId | null;
  /** Keeps the user's choice, which stands in the panel, with the chat. */
  saveModel(): void;

  /** Whether the store took it, which is not yet to say that it is on disk. Neither save throws or rejects. */
  save(): boolean | Promise<boolean>;
  /** True only after it was read back. */
  saveProven(proof: ChatProof): boolean | Promise<boolean>;
  saveQueue(): boolean;

  /** The stored mark of a stop alone; `isUserStopped` also looks at the panel and at a recovery copy. */
  hasStopMark(): boolean;
  /** An agent's mark reaches the disk with the next save of its chat. */
  setStopMark(stopped: boolean): void;

  /** Always null for the loop agent, which keeps none. */
  pendingContinuation(): PendingContinuation | null;
  /** Null ends it. An agent's reaches the disk with the next save of its chat. */
  setPendingContinuation(next: PendingContinuation | null): void;

  /** A closing note as this chat says it: the manager has no ▶ to press. */
  word(note: string): string;
}

/** A chat without a place in the grid, as its feature adds it. */
export interface OwnChat extends ChatHost {
  readonly panel: ChatPanel;
  /** `allLivePanels` lists it, so it is stopped, watched and reset like an agent. The loop agent's is not. */
  readonly isLive: boolean;
}
