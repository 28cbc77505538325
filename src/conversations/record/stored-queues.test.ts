import { expect, test } from 'vitest';
import { memoryStorage } from '../../../test/runner.ts';
import { storedQueue, storeQueue } from './stored-queues.ts';

test.each([
  ['an agent', 'a', 'panelQueues', '[1]'],
  ['the manager', '__zuv__', 'zuvQueue', '{}'],
  ['the loop agent', '__loops__', 'loopChatQueue', '{}'],
])('an unreadable text of %s is kept aside, and keeps no later message from being stored', (_who, chat, key, odd) => {
  const storage = memoryStorage();
  const cut = '{"a":[{"text":"perdido"';
  for (const text of [cut, odd]) {
    storage.setItem(key, text);
    expect(storedQueue(storage, chat)).toBeUndefined();
    expect(storeQueue(storage, chat, [{ role: 'user', content: 'q', text: 'q', ts: 1 }])).toBe(true);
    expect(storedQueue(storage, chat)).toHaveLength(1);
  }
  expect([1, 2].map((n) => storage.getItem(`${key}:damaged:${n}`))).toEqual([cut, odd]);
});
