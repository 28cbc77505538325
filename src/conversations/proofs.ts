// What a proven save must find in the file before it answers ok.

import type { CardSnapshots } from './card-fields.ts';
import type { ChatMessage } from './records.ts';
import type { OpenCount, TaskWait } from './task-fields.ts';

/** A task that must stand in the file as a pending user message. Each field mirrors the one named beside it. */
export interface TaskProof {
  /** `_taskExecution`; without it the proof fails. */
  id: string | undefined;
  /** `text`, or `content` when that is empty or absent. */
  text: string;
  /** `_waitReplyTask`. */
  remainingTask: string | null;
  waitReplyApplied: boolean;
  waitReplyOnly: boolean;
  /** `_ownedCardIds`. */
  ids: string[];
  /** `kbCardSnaps`. */
  snapshots: CardSnapshots;
  /** `_taskWaitingUser`. */
  waitingForUser: TaskWait | null;
  /** `_reviewWordLimit`. */
  wordLimit: number | undefined;
  /** `_reviewCounts`. */
  counts: OpenCount[];
  /** `_reviewCompletedCardIds`. */
  completedIds: string[];
  /** `_taskBatchId`. */
  batchId: string | null;
}

/** What the store is to prove. It travels among the keys of the patch, and is never stored. */
export interface SaveProofs {
  /** Some message carries this `appRk`. */
  verifyRk?: string;
  verifyTasks?: TaskProof[];
  /** Each is found by its `_qid` and has the very same JSON text. */
  verifyQueue?: ChatMessage[];
}
