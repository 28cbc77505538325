import { attempt } from '../base/answer.ts';
import { isRecord, parseJsonList } from '../base/json.ts';
import { APP_NAME } from '../base/product.ts';
import { type KeyValueStorage, readStored } from '../base/storage.ts';
import { restoreExportedState } from './exported-state.ts';
import { restauraDisposicionDelDisco } from './layout-choice.ts';
import { exchangeRootState } from './root-state.ts';
import type { StartContext } from './start-context.ts';
import type { StartState } from './start-state.ts';
import { KEYS_OF_ROOT, rebaseStoredPaths } from './stored-paths.ts';
import { waits } from './waits.ts';

const HIDDEN_NOTICE = `Los chats de ${APP_NAME} y de bucles y las colas de esta carpeta no se han podido abrir: siguen guardados, y se volverá a intentar en el próximo arranque.`;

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
function hideRootState(context: StartContext): StartContext {
  const { clock, storage, showToast } = context;
  clock.after(waits.restoredNotice, () => showToast(HIDDEN_NOTICE, waits.deletionNotice));
  return { ...context, storage: withoutRootState(storage) };
}

/**
 * Brings page storage in line with the data root, and answers the storage that the page may use. A step that fails keeps
 * what it did, and the next one runs.
 */
export function settle(given: StartContext, state: StartState): KeyValueStorage {
  const { api, clock } = given;
  state.loadedAt = Math.round(clock.now() - clock.monotonic());
  const root = attempt(() => api.zuvRootSync()) ?? null;
  state.deletedAtStart = root?.deleted ?? [];
  state.isRootKnown = root?.isKnown ?? false;
  const holdsRootState = attempt(() => exchangeRootState(given, root)) ?? false;
  const context = holdsRootState ? given : hideRootState(given);
  const { storage } = context;
  attempt(() => rebaseStoredPaths(context, state, root, holdsRootState));
  attempt(() => restoreExportedState(context, state));
  attempt(() => restauraDisposicionDelDisco(context, state));
  for (const entry of parseJsonList(readStored(storage, 'workspaces')) ?? []) {
    if (isRecord(entry) && typeof entry.id === 'string' && entry.id) state._wsDelArranque.add(entry.id);
  }
  return storage;
}
