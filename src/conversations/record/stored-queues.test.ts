import { expect, test } from 'vitest';
import { memoryStorage } from '../../../test/runner.ts';
import { storedQueue, storeQueue } from './stored-queues.ts';

test('an unreadable text is kept aside, and keeps no later message from being stored', () => {
  const storage = memoryStorage();
  for (const text of ['{"a":[{"text":"perdido"', '[1]']) {
    storage.setItem('panelQueues', text);
    expect(storedQueue(storage, 'a')).toBeUndefined();
    expect(storeQueue(storage, 'a', [{ role: 'user', content: 'q', text: 'q', ts: 1 }])).toBe(true);
    expect(storedQueue(storage, 'a')).toHaveLength(1);
  }
  expect([1, 2].map((n) => storage.getItem(`panelQueues:damaged:${n}`))).toEqual(['{"a":[{"text":"perdido"', '[1]']);
});
