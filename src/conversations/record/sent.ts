// What a save sends to the store.
import { firstText, isRecord, parseJson } from '../../base/json.ts';
import type { TaskProof } from '../proofs.ts';
import type { ChatMessage, ConversationIndexEntry, ConversationPatch, ConversationState } from '../records.ts';

/** Page storage keeps a copy of a chat's execution checkpoint here until a save has proved it. */
export const checkpointKey = (convId: string) => `zuvExecutionCheckpoint:${convId}`;

function withoutRetryMark(message: ChatMessage): ChatMessage {
  if (!('_retried' in message)) return message;
  const { _retried, ...stored } = message;
  return stored;
}

export const withoutSystemNotes = (history: readonly ChatMessage[]) => history.filter(({ _system }) => !_system);

const filled = (list: string[] | null | undefined) => (list?.length ? list : undefined);

/** Null removes a stored key, and undefined leaves it as it is. */
export function patchOf(
  entry: ConversationIndexEntry,
  history: readonly ChatMessage[],
  stored: { lastError: string; state: ConversationState },
): ConversationPatch & { messages: ChatMessage[] } {
  return {
    id: entry.id,
    title: entry.title,
    titleCustom: entry.titleCustom,
    updatedAt: entry.updatedAt,
    folder: entry.folder,
    model: entry.model,
    sharedClone: entry.sharedClone || undefined,
    pendingContinue: entry.pendingContinue || null,
    userStopped: entry.userStopped || null,
    waitingForUser: Boolean(entry.waitingForUser),
    pendingActs: filled(entry.pendingActs) ?? null,
    pendingDirs: filled(entry.pendingDirs) ?? null,
    runningTask: entry.runningTask || null,
    planLargo: entry.planLargo || null,
    stuckRestarts: entry.stuckRestarts || 0,
    stuckJudged: entry.stuckJudged || 0,
    stuckTold: Boolean(entry.stuckTold),
    lastModels: filled(entry.lastModels),
    lastSummary: entry.lastSummary ?? '',
    lastError: stored.lastError,
    state: stored.state,
    messages: withoutSystemNotes(history).map(withoutRetryMark),
  };
}

export function taskProofOf(task: ChatMessage): TaskProof {
  return {
    id: task._taskExecution,
    text: firstText(task.text, task.content),
    remainingTask: task._waitReplyTask || null,
    waitReplyApplied: Boolean(task._waitReplyApplied),
    waitReplyOnly: Boolean(task._waitReplyOnly),
    ids: task._ownedCardIds ?? [],
    snapshots: task.kbCardSnaps ?? {},
    waitingForUser: task._taskWaitingUser ?? null,
    wordLimit: task._reviewWordLimit,
    counts: task._reviewCounts ?? [],
    completedIds: task._reviewCompletedCardIds ?? [],
    batchId: task._taskBatchId || null,
  };
}

/** The message whose JSON text is exactly the recovery copy. */
export function checkpointIn(messages: readonly ChatMessage[], copy: string | null): ChatMessage | undefined {
  const parsed = parseJson(copy);
  if (!isRecord(parsed)) return undefined;
  return messages.findLast((message) => message._qid === parsed._qid && JSON.stringify(message) === copy);
}
