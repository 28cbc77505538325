// Queues, loops and the manager's history belong to a data root, but lie in page storage alone. An export copy brings
// its own. Those of the roots that were in use before wait, so that neither side works on the other's files.
import { isRecord, parseJson, recordOf } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { RootAtStart } from './channels.ts';
import { announceRestored, RESTORED_AT, readCopiedState } from './exported-state.ts';
import type { StartContext } from './start-context.ts';
import { KEYS_OF_ROOT } from './stored-paths.ts';

/** `of`: whose state page storage holds, a copy by the time of its export and all other roots as "". `aside`: the rest. */
const PLACE = 'zuvRootState';

const stateIn = (storage: KeyValueStorage) =>
  Object.fromEntries(KEYS_OF_ROOT.map((key) => [key, readStored(storage, key)]));

function putBack(storage: KeyValueStorage, state: Record<string, unknown>): boolean {
  const texts = KEYS_OF_ROOT.map((key) => [key, state[key]] as const);
  return texts.every(([key, text]) => writeStored(storage, key, typeof text === 'string' ? text : null));
}

/** Before anything else reads page storage. Cut short, it begins again, from what was put aside whole. */
export function exchangeRootState(context: StartContext, root: RootAtStart | null): void {
  const { storage } = context;
  if (storage.length === 0 || !root?.root) return;
  const place = recordOf(parseJson(readStored(storage, PLACE)));
  const left = typeof place.of === 'string' ? place.of : (readStored(storage, RESTORED_AT) ?? '');
  const opened = String(root.exportedAt ?? '');
  const kept = recordOf(place.aside);
  const wasCutShort = isRecord(kept[left]);
  if (opened === left && !wasCutShort) return;

  const aside = { [left]: stateIn(storage), ...kept };
  if (!writeStored(storage, PLACE, JSON.stringify({ of: left, aside }))) return;
  const { [opened]: waiting, ...others } = aside;
  const copied = !isRecord(waiting) && opened ? readCopiedState(context) : undefined;
  // A copy whose state cannot be read begins without one: that of the root before would work on the root before.
  const state = isRecord(waiting) ? waiting : opened && Object.fromEntries(copied?.entries ?? []);
  if (state && !putBack(storage, state)) return;
  writeStored(storage, PLACE, JSON.stringify({ of: opened, aside: others }));
  if (copied) announceRestored(context);
}
