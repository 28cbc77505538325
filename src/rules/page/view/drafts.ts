// What was written in an editor and not saved. It waits there, also over a reload.
import { parseJson, recordOf } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import { outside } from '../list.ts';

const KEY = 'editorDrafts';

export interface Draft {
  now: string[];
  /** What the writing began from. */
  before: string[];
}

/** Also those for which page storage has no room. */
let drafts: Map<string, Draft> | undefined;

function all(): Map<string, Draft> {
  const stored = () => recordOf(parseJson(readStored(outside.storage, KEY))) as Record<string, Draft>;
  drafts ??= new Map(Object.entries(stored()));
  return drafts;
}

export const draftOf = (id: string) => all().get(id);

export const hasDraft = (id: string) => all().has(id);

/** Without a draft, forgets the one that there was. */
export function keepDraft(id: string, draft?: Draft): void {
  if (draft) all().set(id, draft);
  else if (!all().delete(id)) return;
  writeStored(outside.storage, KEY, all().size > 0 ? JSON.stringify(Object.fromEntries(all())) : null);
}
