// Page storage holds the state of the data root that is open: its queues, drafts and marks, the chats of the manager and
// the loop agent, copies of its board and layout. That of every other root waits in the profile, by the root's id, so that
// none works on another's files. Page storage has no room for the long chats of two.
import { isRecord, recordOf } from '../base/json.ts';
import { APP_NAME } from '../base/product.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { RootAtStart, RootState } from './channels.ts';
import { restoreExportedState } from './exported-state.ts';
import { formerNameOf, isOfRoot, ON_DISK, type Place, placeIn, rootStateIn, writePlace } from './root-place.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';
import { waits } from './waits.ts';

const HIDDEN_NOTICE = `Los chats de ${APP_NAME} y de bucles y las colas de esta carpeta no se han podido abrir: siguen guardados, y se volverá a intentar en el próximo arranque.`;

function putBack(storage: KeyValueStorage, state: RootState): boolean {
  const isChanged = (key: string) => readStored(storage, key) !== (state[key] ?? null);
  // What goes makes room for what comes.
  const isCleared = Object.keys(rootStateIn(storage))
    .filter(isChanged)
    .map((key) => writeStored(storage, key, null))
    .every(Boolean);
  return isCleared && Object.entries(state).every(([key, text]) => !isChanged(key) || writeStored(storage, key, text));
}

/**
 * Gives each root that waits since an earlier version what that one did not put aside. All roots had it in common, by
 * the ids of chats, workspaces and loops.
 */
function completeWaiting({ api, storage }: StartContext, { aside }: Place): boolean {
  const common = Object.entries(rootStateIn(storage)).filter(([key]) => !ON_DISK.includes(key));
  return Object.entries(aside).every(([of, state]) => {
    const known = isRecord(state) ? state : recordOf(api.zuvKeptRootState(of));
    return api.zuvKeepRootState(of, { ...Object.fromEntries(common), ...(known as RootState) });
  });
}

/** Notes that page storage holds the state of this root, which an earlier version has left there. */
function claim({ api, storage }: StartContext, root: RootAtStart, id: string, { aside }: Place): void {
  const { [id]: _outdated, ...others } = aside;
  const former = formerNameOf(root);
  // A copy that was opened before has no further use for the state that came along with it.
  if (former && !api.zuvKeepRootState(id, rootStateIn(storage))) return;
  writePlace(storage, { id, of: former, aside: others });
}

/** Whether the root may have been in use before. An empty folder that the user has just chosen has no layout. */
function wasInUse({ api }: StartContext): boolean {
  const { ok, value } = recordOf(api.uiLoadSync());
  return !ok || Boolean(value);
}

/** Begins the page storage of a new profile. What came with an export copy waits to be put into it. */
function begin(context: StartContext, state: StartState, root: RootAtStart, id: string): void {
  const aside = restoreExportedState(context, state, root) ? { [id]: true } : {};
  writePlace(context.storage, { id, of: formerNameOf(root), aside });
}

/**
 * Exchanges what page storage knows of the data root, before anything else reads it. Only after true does it hold the
 * state of this root. Cut short, it begins again, from what was put aside whole.
 */
export function exchangeRootState(context: StartContext, state: StartState, root: RootAtStart | null): boolean {
  const { api, storage } = context;
  if (!root?.root || root.id === undefined) return true;
  // No id could be written, so this may be a copy of the root that page storage knows.
  if (!root.id) return false;
  const names = [root.id, formerNameOf(root)];
  if (storage.length === 0) begin(context, state, root, root.id);

  const place = placeIn(storage);
  const left = place.id ?? place.of;
  const wasCutShort = left in place.aside;
  const holdsThis = names.includes(left) && !wasCutShort;
  if (place.id === undefined) {
    const isComplete = completeWaiting(context, place);
    if (isComplete && holdsThis) claim(context, root, root.id, place);
    if (!isComplete && !holdsThis) return false;
  }
  if (holdsThis) return true;

  if (!wasCutShort && !api.zuvKeepRootState(left, rootStateIn(storage))) return false;
  const waiting: Place['aside'] = { ...place.aside, [left]: true };
  if (!writePlace(storage, { ...place, aside: waiting })) return false;
  const known = names.find((name) => name in waiting && (name !== '' || wasInUse(context)));
  const name = known ?? (restoreExportedState(context, state, root) ? root.id : undefined);
  const texts = name === undefined ? {} : (api.zuvKeptRootState(name) ?? {});
  const others = Object.entries(waiting).filter(([of]) => of !== name);
  return (
    putBack(storage, texts) &&
    writePlace(storage, { id: root.id, of: formerNameOf(root), aside: Object.fromEntries(others) })
  );
}

/**
 * Page storage without what belongs to a root: that is not there and finds no room, so what is there stays as it is for
 * the next start.
 */
function withoutRootState(storage: KeyValueStorage): KeyValueStorage {
  const names = () =>
    Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '').filter((key) => !isOfRoot(key));
  return {
    get length() {
      return names().length;
    },
    key: (index) => names()[index] ?? null,
    getItem: (key) => (isOfRoot(key) ? null : storage.getItem(key)),
    setItem(key, value) {
      if (isOfRoot(key)) throw new Error(`'${key}' belongs to another data root`);
      storage.setItem(key, value);
    },
    removeItem(key) {
      if (!isOfRoot(key)) storage.removeItem(key);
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
