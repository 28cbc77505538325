// The page's index after another program has written the chats' file.
import type { ConversationIndexEntry } from '../records.ts';
import { OPEN_TO_OTHERS } from '../stored-fields.ts';

export interface OwnSide {
  /** Whether the chat was deleted here. */
  isDeleted(id: string): boolean;
  /** Whether the chat's panel is at work, or holds what the store lacks. */
  isAhead(id: string): boolean;
  /** Whether the store's index may lack chats. */
  isPartial: boolean;
}

/** Takes over the store's fields in place: whoever holds an entry goes on with it. */
function takeOver(mine: ConversationIndexEntry, theirs: ConversationIndexEntry, isAhead: boolean): void {
  const keys = isAhead ? OPEN_TO_OTHERS : (Object.keys({ ...mine, ...theirs }) as (keyof ConversationIndexEntry)[]);
  for (const key of keys) {
    if (theirs[key] === undefined) delete (mine as Partial<ConversationIndexEntry>)[key];
    else Object.assign(mine, { [key]: theirs[key] });
  }
}

/** The index in the store's order, and behind it what only this page has. */
export function mergedIndex(
  mine: ConversationIndexEntry[],
  theirs: ConversationIndexEntry[],
  { isDeleted, isAhead, isPartial }: OwnSide,
): ConversationIndexEntry[] {
  const known = new Map(mine.map((entry) => [entry.id, entry]));
  const merged = theirs
    .filter(({ id }) => !isDeleted(id))
    .map((entry) => {
      const own = known.get(entry.id);
      if (own) takeOver(own, entry, isAhead(entry.id));
      return own ?? entry;
    });
  const listed = new Set(merged.map(({ id }) => id));
  return [...merged, ...mine.filter(({ id }) => !listed.has(id) && (isPartial || isAhead(id)))];
}
