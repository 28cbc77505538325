// Every user message that asks for work is a task; its state is stored on the message itself.

import type { CountingPlan } from '../plans/records.ts';

/** Names a task: its `_taskExecution`, or its `ts` while it has none. */
export type TaskKey = string | number;

/** One question that a task waits on. */
export interface TaskWaitEntry {
  /** Ties the entry to the reply that lists it in `_waitGroups`. */
  group: string;
  createdAt: number;
  /** The question itself. */
  reason: string;
  /** The cards that wait; empty when the task waits without cards. */
  ids: string[];
}

export interface TaskWait {
  entries: TaskWaitEntry[];
  /** The cards of all entries, each once. */
  ids: string[];
  /** The questions of all entries, one to a line. */
  reason: string;
}

/** A counted scope that is still incomplete. */
export interface OpenCount {
  /** A card id, or the key of a task without cards. */
  id: string;
  total: number;
}

/** The state of a task. Owner: outcome, unless a field names another. */
export interface TaskFields {
  /** The task's key, given by its first turn or, before that, by turns as it leaves the queue. */
  _taskExecution?: string;
  /** True while unfinished, false once completed or retired, absent until it is committed or a turn takes it. */
  _taskPending?: boolean;
  /** The cards that the task owns; rewritten by every turn that takes it. */
  _ownedCardIds?: string[];
  /** Cards that it owns no more: gone, played again or stopped by the user. */
  _retiredCardIds?: string[];
  /** It lost all its cards. */
  _taskRetired?: boolean;
  /** The key of the bare "continue" whose chain started this task. */
  _sigueDe?: string;

  /** turns: the user stopped it. A bare "continue" brings back one whole group. */
  _taskStopped?: boolean;
  _taskStopGroup?: string;

  /** turns, manager, loops: shared by the messages that left the queue in one commit. */
  _taskBatchId?: string;
  /** turns, manager, loops: it came from the queue, so its turn accepts no earlier done lines for the user. */
  _deCola?: boolean;
  /** turns: stored while a stop came in, and never launched. */
  _sinLanzar?: boolean;
  /** loops: sent on its own, so it is never put back into the queue as one of an old batch. */
  _v1526?: boolean;

  _taskWaitingUser?: TaskWait;
  /** Set on a waiting task that the running turn does not work on. */
  _taskWaitingOnly?: boolean;

  /** The count of a task without cards. */
  completionProgress?: CountingPlan;
  /** The best report so far, by "card id:execution id", or by the key of a task without cards. */
  _countHighWater?: Record<string, { done: number; total: number }>;
  /** Its count stopped moving; only the user takes it up again. */
  _taskCountStalled?: boolean;
  _countStalledAt?: number;
  /** What each card gets back when the stall is lifted, by its id. */
  _countStallCardPrior?: Record<string, { noAutoRecover?: boolean; executionId?: string | null }>;

  /** How things stood when the turn began. */
  _reviewCounts?: OpenCount[];
  _reviewCompletedCardIds?: string[];
  /** Found in stored chats only; a proven save still compares it. */
  _reviewWordLimit?: number;
}

/** What stands on a user message that answered a waiting task. Owner: outcome. */
export interface AnswerFields {
  _waitReplyApplied?: boolean;
  /** It was only the answer, and is no task itself. */
  _waitReplyOnly?: boolean;
  /** What followed the answer: the text of a task of its own. */
  _waitReplyTask?: string;
  /** The tasks that it answered. */
  _respondeA?: TaskKey[];
}

/** What stands on the last message before a turn began, unless that is the turn's only task. */
export interface TurnMark {
  /** outcome: the tasks that the turn works on. What it does proves nothing of others. */
  _worksOn?: TaskKey[];
}

/** What stands on a user message that drives a turn for earlier tasks instead of being one. */
export interface DriverFields {
  /** cards, outcome, turns: the application runs the turn again; never a new instruction of the user. */
  _redrive?: boolean;
  /** cards, manager, outcome: the turn carries only the tasks of these cards. */
  _paraTarjetas?: string[];
  /** cards: the execution that each card of `_paraTarjetas` was in. */
  _ejecucionDe?: Record<string, string | null>;
  /** turns (a steer), outcome (going on after a wait): the tasks that this is a note to. */
  _duenos?: TaskKey[];
  /** outcome: the cards that go on after a wait. */
  _sigueTarjetas?: string[];
  /** outcome: the key of the bare "continue" that this note chains, and the task that it starts. */
  _sigueNota?: string;
  _sigueTarea?: TaskKey | null;
}
