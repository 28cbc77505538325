// What the user is writing outlives the page, also in a chat that lies in page storage alone.
import type { Cancel, Clock } from '../../base/clock.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { Api } from '../../bridge/api.ts';

/** The longest text that is stored at each key: a longer one, a pasted log for one, would hold up the typing. */
const SHORT = 20_000;
const BETWEEN_SAVES = 1000;

interface Context {
  storage: KeyValueStorage;
  clock: Pick<Clock, 'after'>;
  api: Pick<Api, 'webMode'>;
}

/** Opens the draft under `key`. `refused`: page storage has no room. */
export function openDraft({ storage, clock, api }: Context, key: string, refused = () => {}) {
  let text = readStored(storage, key) ?? '';
  let due: Cancel | undefined;

  function save(): void {
    due?.();
    due = undefined;
    if (!writeStored(storage, key, text || null)) refused();
  }

  return {
    stored: text,
    change(next: string): void {
      text = next;
      // A server tells its user right away that his words are on disk.
      if (text.length <= SHORT || api.webMode) save();
      else due ??= clock.after(BETWEEN_SAVES, save);
    },
    /** Stores what still waits. */
    flush: () => due && save(),
  };
}
