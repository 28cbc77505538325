// Queues, drafts and the chats of the manager and the loop agent belong to a data root, but lie in page storage alone. An
// export copy brings its own. Those of the roots that were in use before wait in the profile, so that neither side works
// on the other's files. Page storage has no room for the long chats of two.
import { isRecord, parseJson, recordOf } from '../base/json.ts';
import { APP_NAME } from '../base/product.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { RootAtStart, RootState } from './channels.ts';
import { announceRestored, RESTORED_AT, ROOT_STATE, readCopiedState } from './exported-state.ts';
import type { StartContext } from './start-context.ts';
import { KEYS_OF_ROOT } from './stored-paths.ts';
import { waits } from './waits.ts';

const HIDDEN_NOTICE = `Los chats de ${APP_NAME} y de bucles y las colas de esta carpeta no se han podido abrir: siguen guardados, y se volverá a intentar en el próximo arranque.`;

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

const isHidden = (key: string) => KEYS_OF_ROOT.includes(key);

/**
 * Page storage without what belongs to a root: that is not there and finds no room, so what is there stays as it is for
 * the next start.
 */
function withoutRootState(storage: KeyValueStorage): KeyValueStorage {
  const names = () =>
    Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '').filter((key) => !isHidden(key));
  return {
    get length() {
      return names().length;
    },
    key: (index) => names()[index] ?? null,
    getItem: (key) => (isHidden(key) ? null : storage.getItem(key)),
    setItem(key, value) {
      if (isHidden(key)) throw new Error(`'${key}' belongs to another data root`);
      storage.setItem(key, value);
    },
    removeItem(key) {
      if (!isHidden(key)) storage.removeItem(key);
    },
    clear() {
      for (const key of names()) storage.removeItem(key);
    },
  };
}

/** Hides the state of another data root, for a run in which page storage does not hold that of the one in use. */
export function hideRootState(context: StartContext): StartContext {
  const { clock, storage, showToast } = context;
  clock.after(waits.restoredNotice, () => showToast(HIDDEN_NOTICE, waits.deletionNotice));
  return { ...context, storage: withoutRootState(storage) };
}
