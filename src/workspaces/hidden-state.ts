// Page storage for a run in which it does not hold the state of the data root in use.
import { APP_NAME } from '../base/product.ts';
import type { KeyValueStorage } from '../base/storage.ts';
import type { StartContext } from './start-context.ts';
import { KEYS_OF_ROOT } from './stored-paths.ts';
import { waits } from './waits.ts';

const HIDDEN_NOTICE = `Los chats de ${APP_NAME} y de bucles y las colas de esta carpeta no se han podido abrir: siguen guardados, y se volverá a intentar en el próximo arranque.`;

const isHidden = (key: string) => KEYS_OF_ROOT.includes(key);

/** What belongs to a root is not there and finds no room, so what is there stays as it is for the next start. */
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

export function hideRootState(context: StartContext): StartContext {
  const { clock, storage, showToast } = context;
  clock.after(waits.restoredNotice, () => showToast(HIDDEN_NOTICE, waits.deletionNotice));
  return { ...context, storage: withoutRootState(storage) };
}
