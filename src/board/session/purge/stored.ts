// The messages that page storage keeps, as JSON texts: those that wait in a queue, and the chats of manager and loops.
import { attempt } from '../../../base/answer.ts';
import { parseJson } from '../../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../../base/storage.ts';

const QUEUES = ['zuvQueue', 'panelQueues', 'loopChatQueue'];
const HISTORIES = ['zuvHistory', 'zuvHistory:recent', 'loopChatHistory'];

const SNAPSHOT_KEY = 'kbCardSnap';

/** Empties the snapshots of the purged cards in place, and answers how many there were. */
export type Purger = (holder: unknown) => number;

export function createStoredCopies(storage: KeyValueStorage, purge: Purger, namesPurged: (text: string) => boolean) {
  function cleanQueue(key: string): void {
    const text = readStored(storage, key);
    if (!text) return;
    const queue = parseJson(text);
    // Nobody can read it, and nobody could ever empty it.
    if (queue === undefined && text.includes(SNAPSHOT_KEY)) writeStored(storage, key, null);
    else if (purge(queue) > 0) writeStored(storage, key, JSON.stringify(queue));
  }

  function isClean(key: string): boolean {
    const text = attempt(() => storage.getItem(key));
    if (text === undefined) return false;
    if (!text || !namesPurged(text)) return true;
    const value = parseJson(text);
    return value === undefined ? !text.includes(SNAPSHOT_KEY) : purge(value) === 0;
  }

  return {
    cleanQueues(): void {
      for (const key of QUEUES) cleanQueue(key);
    },
    historiesAreClean: () => HISTORIES.every(isClean),
    areClean: () => [...HISTORIES, ...QUEUES].every(isClean),
  };
}
