import type { ChatMessage, ConversationIndexEntry } from '../records.ts';
import type { ChatPanel } from './panel.ts';

export type ChatKind = 'agent' | 'manager' | 'loops';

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

/** What the stuck watch has spent on the current task. */
export interface StuckBudget {
  /** Silent restarts. */
  avisos: number;
  /** Questions to the judge. */
  juicios: number;
  dicho: boolean;
}

/**
 * All that differs between an agent's chat, the manager's and the loop agent's, so that one pipeline serves the three.
 * An agent's lives in the conversation store; the other two live in page storage and answer without waiting.
 * A host holds no state: it looks at its panel each time, for the panel may show another chat by then.
 */
export interface ChatHost {
  readonly kind: ChatKind;
  readonly panel: ChatPanel;
  keys(): ChatKeys;
  /** The live list, never a copy. */
  history(): ChatMessage[];
  /** Null for the manager, the loop agent and a chat that was never saved. */
  conversation(): ConversationIndexEntry | null;
  /** False once the panel is discarded, or is no longer the manager's or the loop agent's. */
  isCurrent(): boolean;

  /** Whether the store took it, which is not yet to say that it is on disk. Neither save throws or rejects. */
  save(): boolean | Promise<boolean>;
  /** True only after it was read back. */
  saveProven(proof: ChatProof): boolean | Promise<boolean>;

  saveQueue(): boolean;
  /** Starts what is queued, as soon as the chat is free for it. */
  drain(): void;

  /** The stored mark of a stop alone; `isUserStopped` also looks at the panel and at a recovery copy. */
  hasStopMark(): boolean;
  /** An agent's mark reaches the disk with the next save of its chat. */
  setStopMark(stopped: boolean): void;

  /** Always null for the loop agent, which keeps none. */
  pendingContinuation(): PendingContinuation | null;
  /** Adds to the actions that it holds; null ends it. An agent's reaches the disk with the next save. */
  setPendingContinuation(next: PendingContinuation | null): void;

  stuckBudget(): StuckBudget;
  setStuckBudget(budget: StuckBudget): void;

  /** A closing note as this chat says it: the manager has no ▶ to press. */
  word(note: string): string;
}

export type HostOf = (panel: ChatPanel) => ChatHost;
