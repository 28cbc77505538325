// What a reply finishes of the work that its turn was given.
import type { CardAnswer, CardCountingPlan, CompletionReceipt, KanbanCard } from '../board/records.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { ChatMessage } from '../conversations/records.ts';
import type { CountingPlan, LongPlan, ProgressReport } from '../plans/records.ts';

export interface CardCompletion {
  /** The card as the turn froze it, else the live one. */
  card: KanbanCard;
  plan: CardCountingPlan | null;
  report: ProgressReport | null;
  scope?: string;
  executionId?: string | null;
  agentConvId?: string | null;
  requestId?: string | null;
  /** The card is still the one that the turn was given. */
  dispatchMatches: boolean;
  alreadyComplete: boolean;
  /** The card's own receipt, as it was read. */
  receipt?: CompletionReceipt;
  complete: boolean;
  requiredTotal: number;
}

/** What the reply finishes of a task without cards. */
export interface TaskCompletion {
  user: ChatMessage;
  /** Null for a task that counts nothing. */
  plan: CountingPlan | null;
  report: ProgressReport | null;
  complete: boolean;
  requiredTotal: number;
}

export interface TurnCompletion {
  complete: boolean;
  states: CardCompletion[];
  directStates: TaskCompletion[];
  /** The chat's long plan, when it counts this very work. */
  plan: (CountingPlan & Pick<LongPlan, 'cardId'>) | null;
  report: ProgressReport | null;
  users: ChatMessage[];
  /** The cards that the reply declares done. */
  doneIds: string[];
  /** The reply with all its directives. */
  doneText: string;
  /** The reply without those declarations. */
  text: string;
  /** Card ids and task keys whose count rose. */
  _advancedScopes?: Set<string>;
  /** The reply's deliverable may be stored, and complete something. */
  _deliveryEligible?: boolean;
  /** The reply's delivery blocks do not fit the turn's scopes, so it completes nothing. */
  deliveryInvalid?: boolean;
  /** What each card that the reply completes will show. */
  deliveryAnswers?: ReadonlyMap<string, CardAnswer | null>;
  /** The `_qid` of the delivery message, once that was read back from the disk. Without it no card is completed. */
  deliveryMessageId?: string;
  /** Counts may be stored, but nothing completes. */
  reviewDeferred?: boolean;
}

export interface Completions {
  /** Tells what the reply finishes, and changes nothing. An empty text tells how things stand before the turn. */
  completionForTurn(text: string, host: ChatHost): TurnCompletion;
  /** Stores the counts that the reply reports, and completes nothing. */
  commitCounts(completion: TurnCompletion, host: ChatHost): void;
}
