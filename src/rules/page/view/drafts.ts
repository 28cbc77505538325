// What was written in an editor and not saved. It waits there, also over a reload.
import { parseJson, recordOf } from '../../../base/json.ts';
import { MiB } from '../../../base/sizes.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import { outside } from '../list.ts';

const KEY = 'editorDrafts';

/**
 * How much of the drafts is stored. Page storage is for every feature, so a huge text waits only as long as the page is
 * open.
 */
const ROOM = 4 * MiB;

export interface Draft {
  now: string[];
  /** What the writing began from. */
  before: string[];
}

/** All drafts, also those for which page storage has no room. The latest is the last. */
let drafts: Map<string, Draft> | undefined;

function all(): Map<string, Draft> {
  const stored = () => recordOf(parseJson(readStored(outside.storage, KEY))) as Record<string, Draft>;
  drafts ??= new Map(Object.entries(stored()));
  return drafts;
}

export const draftOf = (id: string) => all().get(id);

export const hasDraft = (id: string) => all().has(id);

export const draftIds = () => [...all().keys()];

function fitting(): [string, Draft][] {
  let room = ROOM;
  const latestFirst = [...all()].reverse().filter(([, { now, before }]) => {
    const size = [...now, ...before].join('').length;
    if (size > room) return false;
    room -= size;
    return true;
  });
  return latestFirst.reverse();
}

/** Keeps a draft. Without one, forgets the one that there was. */
export function keepDraft(id: string, draft?: Draft): void {
  const hadOne = all().delete(id);
  if (draft) all().set(id, draft);
  else if (!hadOne) return;
  const stored = fitting();
  writeStored(outside.storage, KEY, stored.length > 0 ? JSON.stringify(Object.fromEntries(stored)) : null);
}
