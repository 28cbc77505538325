// Queues, drafts and the chats of the manager and the loop agent belong to a data root, but lie in page storage alone. An
// export copy brings its own. Those of the roots that were in use before wait in the profile, so that neither side works
// on the other's files. Page storage has no room for the long chats of two.
import { isRecord, parseJson, recordOf } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { RootAtStart, RootState } from './channels.ts';
import { announceRestored, RESTORED_AT, ROOT_STATE, readCopiedState } from './exported-state.ts';
import type { StartContext } from './start-context.ts';
import { KEYS_OF_ROOT } from './stored-paths.ts';

/** What lies under `ROOT_STATE`. A copy goes by the time of its export, and all other roots are "". */
interface Place {
  /** Whose state page storage holds. */
  of: string;
  /** Whose state waits. Older versions kept the state itself here. */
  aside: Record<string, true | RootState>;
}

const writePlace = (storage: KeyValueStorage, place: Place) => writeStored(storage, ROOT_STATE, JSON.stringify(place));

const stateIn = (storage: KeyValueStorage): RootState =>
  Object.fromEntries(KEYS_OF_ROOT.map((key) => [key, readStored(storage, key)]));

function putBack(storage: KeyValueStorage, state: RootState): boolean {
  const texts = KEYS_OF_ROOT.map((key) => [key, state[key] ?? null] as const);
  const changes = texts.filter(([key, text]) => readStored(storage, key) !== text);
  // What goes makes room for what comes.
  for (const [key] of changes) writeStored(storage, key, null);
  return changes.every(([key, text]) => writeStored(storage, key, text));
}

/**
 * Exchanges what page storage knows of the data root, before anything else reads it. Only after true does it hold the
 * state of this root. Cut short, it begins again, from what was put aside whole.
 */
export function exchangeRootState(context: StartContext, root: RootAtStart | null): boolean {
  const { api, storage } = context;
  if (storage.length === 0 || !root?.root) return true;
  const place = recordOf(parseJson(readStored(storage, ROOT_STATE)));
  const left = typeof place.of === 'string' ? place.of : (readStored(storage, RESTORED_AT) ?? '');
  const opened = String(root.exportedAt ?? '');
  const kept = recordOf(place.aside) as Place['aside'];
  const wasCutShort = kept[left] !== undefined;
  if (opened === left && !wasCutShort) return true;

  const states = Object.entries({ [left]: stateIn(storage), ...kept });
  if (!states.every(([of, state]) => !isRecord(state) || api.zuvKeepRootState(of, state))) return false;
  const aside = Object.fromEntries(states.map(([of]) => [of, true as const]));
  if (!writePlace(storage, { of: left, aside })) return false;

  const { [opened]: isWaiting, ...others } = aside;
  const copied = opened && !isWaiting ? readCopiedState(context) : undefined;
  // A copy whose state cannot be read begins without one: that of the root before would work on the root before. An
  // ordinary root goes on with it, because it is the same work in another place.
  const state =
    opened && !isWaiting ? Object.fromEntries(copied?.entries ?? []) : api.zuvKeptRootState(isWaiting ? opened : left);
  if (!putBack(storage, state ?? {}) || !writePlace(storage, { of: opened, aside: others })) return false;
  if (copied) announceRestored(context);
  return true;
}
