// What the user is writing outlives the page, also in a chat that lies in page storage alone.
import type { Cancel, Clock } from '../../base/clock.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';

/** To store a longer text at each key, a pasted log for one, would hold up the typing. */
const SHORT = 20_000;
const BETWEEN_SAVES = 1000;

export function openDraft(storage: KeyValueStorage, clock: Pick<Clock, 'after'>, key: string) {
  let text = readStored(storage, key) ?? '';
  let due: Cancel | undefined;

  function save(): void {
    due?.();
    due = undefined;
    writeStored(storage, key, text || null);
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
