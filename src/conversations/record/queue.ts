import type { ChatMessage, QueuedMessage } from '../records.ts';

const SUBMITTED = [
  'role',
  'content',
  'text',
  'ts',
  'attachments',
  'kbCardIds',
  'kbCard',
  'kbCardSnaps',
  'kbCardSnap',
  '_hidden',
  '_automatic',
  '_injected',
  '_tg',
  '_tgUpdateId',
  '_tgGen',
] as const;

/**
 * The text by which two messages are compared: what was submitted, without what a turn adds to it. A turn also adds
 * snapshots of cards, so those count only when `reference` came with them.
 */
export function zuvMessageKey(message: ChatMessage, reference: ChatMessage = message): string {
  const counts = (field: string) => !field.startsWith('kbCardSnap') || Object.hasOwn(reference, field);
  return JSON.stringify(SUBMITTED.map((field) => [field, counts(field) ? message[field] : undefined]));
}

/** Whether `message` is the very request that `queued` is, whatever became of it since. */
export const isCopyOf = (queued: QueuedMessage, message: ChatMessage) =>
  message._qid === queued._qid && zuvMessageKey(message, queued) === zuvMessageKey(queued);

/**
 * Joins the stored queue and, behind it, what only the panel holds. A message that reached the history is left out; one
 * that merely shares its id with another stays, for the drain to stop on.
 */
export function restoredQueue(
  stored: readonly QueuedMessage[],
  held: readonly QueuedMessage[],
  history: readonly ChatMessage[],
): QueuedMessage[] {
  const onlyHeld = [...held];
  const known = stored.map((queued) => {
    const at = onlyHeld.findIndex((message) => isCopyOf(queued, message));
    return at < 0 ? queued : (onlyHeld.splice(at, 1)[0] ?? queued);
  });
  const arrived = (queued: QueuedMessage) => queued._qid && history.some((message) => isCopyOf(queued, message));
  return [...known, ...onlyHeld].filter((queued) => !arrived(queued));
}
