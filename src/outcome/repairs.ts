// How often a chat's reply was sent back. The count outlasts a reload, or a reply that never passes would go on for ever.
import { numberOf, parseJson, recordOf } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';

const KEY = 'verifierRepairs';

export const MAX_REPAIR_ATTEMPTS = 2;

/** A reply whose only issue holds these words is not wrong, only unfinished: its agent goes on from it. */
export const PROMISES_MORE = 'promises future continuation';

/** Counts repairs by a chat's `keys().repairs`. A count that cannot be stored holds as long as the page. */
export function createRepairs(storage: KeyValueStorage) {
  let loaded: Map<string, unknown> | undefined;
  function counts(): Map<string, unknown> {
    loaded ??= new Map(Object.entries(recordOf(parseJson(readStored(storage, KEY)))));
    return loaded;
  }
  const store = () => writeStored(storage, KEY, JSON.stringify(Object.fromEntries(counts())));

  return {
    getRepairs: (key: string): number => numberOf(counts().get(key)),
    bumpRepairs(key: string): number {
      const next = numberOf(counts().get(key)) + 1;
      counts().set(key, next);
      store();
      return next;
    },
    resetRepairs(key: string): void {
      if (counts().delete(key)) store();
    },
  };
}

export type Repairs = ReturnType<typeof createRepairs>;
