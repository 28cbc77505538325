// What the user is writing to the manager outlives the page.
import type { Cancel, Clock } from '../../base/clock.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';

const KEY = 'zuvDraft';

/** To store a longer text at each key, a pasted log for one, would hold up the typing. */
const SHORT = 20_000;
const BETWEEN_SAVES = 1000;

export function openDraft(storage: KeyValueStorage, clock: Pick<Clock, 'after'>) {
  let text = readStored(storage, KEY) ?? '';
  let due: Cancel | undefined;

  function save(): void {
    due?.();
    due = undefined;
    writeStored(storage, KEY, text || null);
  }

  return {
    stored: text,
    change(next: string): void {
      text = next;
      if (text.length <= SHORT) save();
      else due ??= clock.after(BETWEEN_SAVES, save);
    },
    /** What still waits is stored now. */
    flush: () => due && save(),
  };
}
