// What is known of deleted chats. A chat that is missing in a file proves nothing: the file may be older than the chat.
import { isRecord } from '../base/json.ts';
import { newestTime } from './histories.ts';
import type { Conversation } from './records.ts';

export interface Deletion {
  /** When it was deleted, or brought back: the latest word about a chat counts. */
  at: number;
  /** The time of its newest message then: who deletes a chat has not seen what was said later. Absent once undone. */
  upTo?: number;
}

export type Deletions = ReadonlyMap<string, Deletion>;

const DELETIONS_MAX = 10_000;

export function deletionsIn(value: unknown): Map<string, Deletion> {
  const known = new Map<string, Deletion>();
  for (const [id, deletion] of Object.entries(isRecord(value) ? value : {})) {
    if (!isRecord(deletion) || !Number.isFinite(deletion.at)) continue;
    const { at, upTo } = deletion as unknown as Deletion;
    known.set(id, Number.isFinite(upTo) ? { at, upTo } : { at });
  }
  return known;
}

/** Whether this word replaces the known one. At the same moment, the one that leaves more alive counts everywhere. */
function isLater({ at, upTo = -1 }: Deletion, known: Deletion | undefined): boolean {
  return !known || at > known.at || (at === known.at && upTo < (known.upTo ?? -1));
}

/** Joins what two writers know, without the oldest deletions beyond the limit. */
export function joinDeletions(ours: Deletions, theirs: Deletions): Map<string, Deletion> {
  const joined = new Map(ours);
  for (const [id, deletion] of theirs) if (isLater(deletion, joined.get(id))) joined.set(id, deletion);
  if (joined.size <= DELETIONS_MAX) return joined;
  return new Map([...joined].sort(([, a], [, b]) => b.at - a.at).slice(0, DELETIONS_MAX));
}

/** Whether `ours` says something that `theirs` does not. */
export const knowsMore = (ours: Deletions, theirs: Deletions) =>
  [...ours].some(([id, deletion]) => isLater(deletion, theirs.get(id)));

/** Whether a chat is deleted. One in which something was said after its deletion lives. */
export function isDeleted(deletions: Deletions, { id, messages }: Conversation): boolean {
  const upTo = deletions.get(id)?.upTo;
  return upTo !== undefined && newestTime(messages) <= upTo;
}
