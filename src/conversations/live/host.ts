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
  /** Its name in a turn's request, a delivery and the key of the recovery copy: "__zuv_manager__", "__zuv_loops__". */
  turn: string | null;
  /** What stands in front of the keys of its done lines: "zuv" for the manager, empty for the loop agent. */
  doneLine: string;
  /** The name under which the repairs of its replies are counted: "zuv" for the manager, "loops" for the loop agent. */
  repairs: string;
  /** Its name in `_lineaEspera`, and when an old batch goes back to its queue: "__zuv__", "__loops__". */
  queue: string | null;
}

/** What a save must find again before it counts. */
export interface ChatProof {
  /** The `appRk` that some message must have. */
  line?: string;
  /** Whether the turn's tasks, which the panel holds in `_turnTaskUsers`, must still be pending. */
  tasks?: boolean;
  /** Messages that must be there, each by its `_qid`, with the same JSON text. */
  messages?: ChatMessage[];
  /** Set when nothing in the chat caused this save, so that its time stays that of its last real activity. */
  webCheckpoint?: boolean;
}

/** What a cut reply has already done, kept for its continuation across a restart. */
export interface PendingContinuation {
  acts: string[];
  /** The keys of the directives that it has run. */
  dirs: string[];
}

/** What the stuck watch has spent on the chat's task. */
export interface StuckBudget {
  /** The number of silent restarts. */
  avisos: number;
  /** The number of questions to the judge. */
  juicios: number;
  dicho: boolean;
}

/** What a running turn tells of itself; an empty text or an absent list is no news. */
export interface TurnNews {
  summary: string;
  /** Why it has not begun; empty once it works. */
  waits?: string;
  /** The display names of its models, the turn's own first. An empty list says that none did any work. */
  models?: string[];
}

/** Where a turn shows itself. */
export interface ChatScreen {
  /** Draws a message below the others: one that the history has just got, or a notice that it never gets. */
  draw(message: ChatMessage): void;
  /** Removes a message that the history has lost. */
  undraw(message: ChatMessage): void;
  /** Shows the lines that a drawn message has now: its done line, and that of a task that goes on. */
  drawLines(message: ChatMessage): void;
  /** Warns below a drawn reply, while the panel shows it, that it may break a rule. Only the first warning counts. */
  warn(message: ChatMessage, issue: string): void;
  /** Warns likewise that a reply may rest on something that nobody has checked. One such warning, too. */
  doubt(message: ChatMessage, issue: string): void;
  /**
   * Tells whether a turn is running: a message that comes meanwhile waits in the queue. Setting it is also a sign of
   * life, and ends the panel's wait for tokens.
   */
  setBusy(busy: boolean): void;
  /**
   * Shows that a turn works, with the progress of `reqId`. `task` sizes its estimate; without it the estimate goes on
   * from where it stood when the page ended.
   */
  showStatus(reqId: string, task?: string): void;
  showNews(news: TurnNews): void;
  /**
   * Shows why a task rests between two tries, and when the next one comes, or why its turn has not begun. Takes that away
   * once the wait is over.
   */
  showRest(): void;
  /** Shows that the user has stopped the turn, which has not ended yet. */
  showStopping(): void;
  /** Ends the progress of this request. It says nothing of a later one, whose sign may stand there by now. */
  clearProgress(reqId: string): void;
  clearStatus(): void;

  /** Draws a message that waits, below all others, with its buttons. */
  drawQueued(entry: QueueEntry): void;
  /** Locks the buttons of a message that waits, while it is being saved into the history. */
  lockQueued(entry: QueueEntry, locked: boolean): void;
  /** Draws a message as one that waits no more, above those that do. */
  releaseQueued(entry: QueueEntry): void;
  removeQueued(entry: QueueEntry): void;
  /** Draws a message that waits anew, when its words have changed. */
  redrawQueued(entry: QueueEntry): void;

  /** Tells that everything automatic was stopped, and why. The same line again only counts up. */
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
  /** The messages of the chat: the live list, never a copy. */
  history(): ChatMessage[];
  /** Whether the panel is in use. False once it is discarded, or is no longer the manager's or the loop agent's. */
  isCurrent(): boolean;

  /** Where its turns work; nothing for a chat that has no folder of its own. */
  folder(): string | undefined;
  /** What the turn that is about to begin runs on, also a card's that an agent borrows; null for the application's. */
  takeModel(): string | null;
  /** The mode of its turns, which only the manager's have. */
  readonly mode?: 'manager';
  /** The directives that its agent may give; without a list, all of them. */
  readonly directives?: readonly string[];
  /** What the application tells in every request, before the rules. It may take seconds, and never rejects. */
  context(): Promise<string>;

  /** Whether the card is this chat's to work on. The manager has those whose agent is gone, or that never had one. */
  isAgentOf(card: { agentConvId?: string }): boolean;
  /** The chat's cards as a group. Only the manager works on them so, and its messages need not name them. */
  readonly cardGroup?: {
    /** Lets the group begin anew with what it may spend. */
    kbResetZuvNudge(): void;
    /** Tells that one of its cards is done: the others rest no longer. */
    renew(): void;
  };

  /** What the composer holds. */
  draft(): Draft;
  clearDraft(): void;

  /** Keeps the user's choice, which stands in the panel, with the chat. */
  saveModel(): void;

  /**
   * Saves the chat, and answers whether the store took it, which is not yet to say that it is on disk. Neither save
   * throws or rejects, and either drops the chat's recovery copy once the message in it (`checkpointIn`) is stored:
   * until then each start finds a stopped chat.
   */
  save(): boolean | Promise<boolean>;
  /** Saves the chat. True only after it was read back. */
  saveProven(proof: ChatProof): boolean | Promise<boolean>;
  saveQueue(): boolean;
  /** Takes the name of a new chat into the layout and the composer, after its first save. */
  saveLayout(): void;

  /** Whether the stored mark of a stop is set; `isUserStopped` also looks at the panel and at a recovery copy. */
  hasStopMark(): boolean;
  /** Sets or clears that mark. An agent's reaches the disk with the next save of its chat. */
  setStopMark(stopped: boolean): void;
  /** Stores the mark by itself, as it stands. True once that is on disk; a new chat takes it along in its first save. */
  saveStopMark(): boolean | Promise<boolean>;

  /** How the chat's last turn ended, as it was stored; empty when nothing is known. */
  state(): ConversationState | '';
  /** The chat's long plan. An agent's plan, budget and running task reach the disk with the next save of its chat. */
  plan(): LongPlan | undefined;
  setPlan(plan: LongPlan | undefined): void;
  stuckBudget(): StuckBudget;
  setStuckBudget(budget: StuckBudget): void;
  /** Notes what the agent said goes on after its reply; null when that has ended. */
  setRunningTask(state: string | null): void;
  /** Accepts what was done before, as each new task of the user does. */
  acceptEarlierLines(): void;

  pendingContinuation(): PendingContinuation | null;
  /**
   * Notes what the continuation must know; null ends it. An agent's reaches the disk with the next save of its chat.
   */
  setPendingContinuation(next: PendingContinuation | null): void;

  /** Puts a closing note as this chat says it: the manager has no ▶ to press. */
  word(note: string): string;
}
