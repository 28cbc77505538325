/*
 * Guards the list of outgoing messages: one function accepts only well-formed entries, the other
 * joins two lists by `id` with the help of an older common one.
 */
import { isRecord } from '../base/json.ts';
import type { OutboxEntry } from './channels.ts';
import { tgOutChunkCount } from './chunks.ts';

export function tgOutValid(value: unknown): value is OutboxEntry[] {
  return Array.isArray(value) && value.every(isEntry);
}

function isEntry(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { id, chat, text, sent } = value;
  if (typeof id !== 'string' || !id || typeof chat !== 'string' || typeof text !== 'string') return false;
  // A `sent` equal to the number of pieces is still valid: everything has gone out.
  return Number.isSafeInteger(sent) && Number(sent) >= 0 && Number(sent) <= tgOutChunkCount(text);
}

/**
 * Merges two outboxes. What only one side has is new there, unless it stood in `base`: then the other side has settled
 * it.
 */
export function mergeOutboxes(base: OutboxEntry[], ours: OutboxEntry[], theirs: OutboxEntry[]): OutboxEntry[] {
  const idsOf = (entries: OutboxEntry[]) => new Set(entries.map(({ id }) => id));
  const [known, there] = [idsOf(base), idsOf(theirs)];
  const here = new Map(ours.map((entry) => [entry.id, entry]));
  const kept = theirs.flatMap((entry) => {
    const own = here.get(entry.id);
    // Our fields win, except that progress never goes back: `sent` 1 here and 2 there gives 2, and
    // an `ambiguousAt` that only we have stays.
    if (own) return [{ ...entry, ...own, sent: Math.max(entry.sent, own.sent) }];
    return known.has(entry.id) ? [] : [entry];
  });
  return [...kept, ...ours.filter(({ id }) => !there.has(id) && !known.has(id))];
}
