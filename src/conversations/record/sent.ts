// What a save sends to the store.
import { firstText, isRecord, parseJson } from '../../base/json.ts';
import type { TaskProof } from '../proofs.ts';
import type { ChatMessage, ConversationIndexEntry, ConversationPatch, ConversationState } from '../records.ts';
import { fieldsToSave } from '../stored-fields.ts';

/** The key under which page storage keeps a copy of a chat's execution checkpoint until a save has proved it. */
export const checkpointKey = (convId: string) => `zuvExecutionCheckpoint:${convId}`;

function withoutRetryMark(message: ChatMessage): ChatMessage {
  if (message._retried === undefined) return message;
  const { _retried, ...stored } = message;
  return stored;
}

export const withoutSystemNotes = (history: readonly ChatMessage[]) => history.filter(({ _system }) => !_system);

const isStoredAsItIs = ({ _system, _retried }: ChatMessage) => !_system && _retried === undefined;

/**
 * The messages as they are stored. Mostly that is the list itself: to make another one of a long chat takes longer than
 * to read it.
 */
export const storedOf = (history: ChatMessage[]) =>
  history.every(isStoredAsItIs) ? history : withoutSystemNotes(history).map(withoutRetryMark);

export function patchOf(
  entry: ConversationIndexEntry,
  history: ChatMessage[],
  stored: { lastError: string; state: ConversationState },
): ConversationPatch & { messages: ChatMessage[] } {
  return {
    id: entry.id,
    ...Object.fromEntries(fieldsToSave({ ...entry, ...stored })),
    messages: storedOf(history),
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
