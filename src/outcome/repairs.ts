// How often a chat's reply was sent back. The count outlasts a reload, or a reply that never passes would go on for ever.
import { numberOf, parseJson, recordOf } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';

const KEY = 'verifierRepairs';

export const MAX_REPAIR_ATTEMPTS = 2;

/** A reply whose only issue holds these words is not wrong, only unfinished: its agent goes on from it. */
export const PROMISES_MORE = 'promises future continuation';

/** Each counter belongs to a chat's `keys().repairs`. */
export function createRepairs(storage: KeyValueStorage) {
  const stored = () => new Map(Object.entries(recordOf(parseJson(readStored(storage, KEY)))));
  const store = (counts: Map<string, unknown>) => writeStored(storage, KEY, JSON.stringify(Object.fromEntries(counts)));

  return {
    getRepairs: (key: string): number => numberOf(stored().get(key)),
    bumpRepairs(key: string): number {
      const counts = stored();
      const next = numberOf(counts.get(key)) + 1;
      store(counts.set(key, next));
      return next;
    },
    resetRepairs(key: string): void {
      const counts = stored();
      if (counts.delete(key)) store(counts);
    },
  };
}

export type Repairs = ReturnType<typeof createRepairs>;
