/*
 * Checks that queued messages without an id are dropped once for each saved copy, and get an id
 * otherwise.
 */
import { expect, test } from 'vitest';
import type { QueuedMessage } from '../records.ts';
import { withIds } from './old-queue.ts';

test('old messages without an id: each saved one stands for one that waits', () => {
  const message = (text: string, more?: object): QueuedMessage => ({
    role: 'user',
    content: text,
    text,
    ts: 1,
    ...more,
  });
  const queue = [message('a'), message('a'), message('b', { _qid: 'b' })];
  // The saved 'b' has no id, but the queued one has, so it is kept uncompared.
  const named = withIds(queue, [message('a', { _taskPending: true }), message('b')]);
  expect(named).toEqual([message('a', { _qid: expect.stringMatching(/^queue:/) }), queue[2]]);
});
