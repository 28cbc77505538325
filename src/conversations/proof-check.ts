/*
 * Decides whether a chat holds what a save wants proven, and finds which done-line keys some chats
 * carry. `splitProofs` parts the proofs from the patch, and `proofsHold` looks for a message
 * behind each of them, comparing tasks field by field in `isTask`. `lineKeysOf` turns an unchecked
 * request into the set that `linesIn` looks up. None of this changes a chat.
 */
import { messagesOf } from './index-entry.ts';
import type { SaveProofs, TaskProof } from './proofs.ts';
import type { ChatMessage, Conversation, ConversationPatch } from './records.ts';

const LINE_KEYS_MAX = 5000;

/**
 * The order of keys counts, and a key that holds undefined counts as absent, since
 * `JSON.stringify` drops it.
 */
const sameText = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

export function splitProofs(sent: ConversationPatch & SaveProofs): { patch: ConversationPatch; proofs: SaveProofs } {
  const { verifyRk, verifyTasks, verifyQueue, ...patch } = sent;
  return { patch, proofs: { verifyRk, verifyTasks, verifyQueue } };
}

/**
 * Absent and empty forms are levelled first: a missing flag equals false, a missing list equals
 * `[]`. Only `_reviewWordLimit` is compared as it is among the optional fields, so 0 and undefined
 * differ.
 */
function isTask(message: ChatMessage, task: TaskProof): boolean {
  return (
    message.role === 'user' &&
    message._taskExecution === task.id &&
    message._taskPending === true &&
    (message.text || message.content || '') === task.text &&
    (message._waitReplyTask || null) === (task.remainingTask || null) &&
    !message._waitReplyApplied === !task.waitReplyApplied &&
    !message._waitReplyOnly === !task.waitReplyOnly &&
    sameText(message._ownedCardIds ?? [], task.ids) &&
    sameText(message.kbCardSnaps ?? {}, task.snapshots) &&
    sameText(message._taskWaitingUser ?? null, task.waitingForUser ?? null) &&
    message._reviewWordLimit === task.wordLimit &&
    sameText(message._reviewCounts ?? [], task.counts ?? []) &&
    sameText(message._reviewCompletedCardIds ?? [], task.completedIds ?? []) &&
    (message._taskBatchId || null) === (task.batchId || null)
  );
}

/**
 * A missing or empty list asks for nothing and holds. A value that is no array fails, where
 * calling `every` on it would throw.
 */
function allHold<Proof>(proofs: Proof[] | undefined, holds: (proof: Proof) => unknown): boolean {
  return !proofs || (Array.isArray(proofs) && proofs.every(holds));
}

export function proofsHold(chat: Conversation, { verifyRk, verifyTasks, verifyQueue }: SaveProofs): boolean {
  const messages = messagesOf(chat);
  return (
    (!verifyRk || messages.some(({ appRk }) => appRk === verifyRk)) &&
    allHold(verifyTasks, (task) => task?.id && messages.some((message) => isTask(message, task))) &&
    allHold(
      verifyQueue,
      (queued) => queued?._qid && messages.some((message) => message._qid === queued._qid && sameText(message, queued)),
    )
  );
}

export function lineKeysOf(asked: unknown): Set<string> {
  const keys = Array.isArray(asked) ? asked.filter((key) => key && typeof key === 'string') : [];
  // The cut comes before duplicates fall together: 5000 times `a` and then `b` gives a set of `a`
  // alone.
  return new Set(keys.slice(0, LINE_KEYS_MAX));
}

/** Which of the done-line keys some message carries, in the order of the chats. */
export function linesIn(chats: Conversation[], keys: Set<string>): string[] {
  const found = new Set<string>();
  for (const chat of chats) {
    for (const { appRk } of messagesOf(chat)) if (appRk && keys.has(appRk)) found.add(appRk);
  }
  return [...found];
}
