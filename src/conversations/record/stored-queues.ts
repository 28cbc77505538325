// Page storage keeps the messages that wait in each chat: all agents' in one text, by conversation id.
import { isRecord, parseJson, recordOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { QueuedMessage } from '../records.ts';

const KEY = 'panelQueues';

/** The chats with a text of their own, by `keys().queue`. */
const OWN_TEXTS: ReadonlyMap<string, string> = new Map([
  ['__zuv__', 'zuvQueue'],
  ['__loops__', 'loopChatQueue'],
]);

type Queues = Map<string, unknown>;

/**
 * Gives an unreadable text another key: somebody wrote it, and it must not keep the next messages from being stored.
 */
export function setAside(storage: KeyValueStorage, key: string): boolean {
  const text = readStored(storage, key);
  let count = 1;
  while (readStored(storage, `${key}:damaged:${count}`) !== null) count++;
  return text === null || (writeStored(storage, `${key}:damaged:${count}`, text) && writeStored(storage, key, null));
}

export function changeStoredQueues(storage: KeyValueStorage, change: (queues: Queues) => void): boolean {
  const text = readStored(storage, KEY);
  const value = parseJson(text);
  if (text && !isRecord(value) && !setAside(storage, KEY)) return false;
  const queues: Queues = new Map(Object.entries(recordOf(value)));
  change(queues);
  const next = JSON.stringify(Object.fromEntries(queues));
  return next === (text || '{}') || writeStored(storage, KEY, next);
}

/** The messages that wait under this key. Nothing when the text that should hold them cannot be read. */
export function storedQueue(storage: KeyValueStorage, key: string): QueuedMessage[] | undefined {
  const ownText = OWN_TEXTS.get(key);
  const value = parseJson(readStored(storage, ownText ?? KEY) || (ownText ? '[]' : '{}'));
  const queue = ownText ? value : isRecord(value) && (value[key] ?? []);
  return Array.isArray(queue) ? (queue.filter(isRecord) as unknown as QueuedMessage[]) : undefined;
}

/** The agents' chats for which messages wait, from one reading of the text. */
export function queuedChats(storage: KeyValueStorage): Set<string> {
  const queues = Object.entries(recordOf(parseJson(readStored(storage, KEY))));
  return new Set(queues.flatMap(([convId, queue]) => (Array.isArray(queue) && queue.length > 0 ? convId : [])));
}

export function storeQueue(storage: KeyValueStorage, key: string, queue: readonly QueuedMessage[]): boolean {
  const ownText = OWN_TEXTS.get(key);
  if (ownText) {
    if (!storedQueue(storage, key) && !setAside(storage, ownText)) return false;
    return writeStored(storage, ownText, JSON.stringify(queue));
  }
  return changeStoredQueues(storage, (queues) => queues.set(key, queue));
}
