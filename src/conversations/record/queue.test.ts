import { expect, test } from 'vitest';
import type { ChatMessage, QueuedMessage } from '../records.ts';
import { restoredQueue } from './queue.ts';

const queued = (text: string, more?: object): QueuedMessage => ({ role: 'user', content: text, text, ts: 1, ...more });

test.each<[string, object, Partial<ChatMessage>, boolean]>([
  ['it reached the history', { _qid: 'q' }, { _taskPending: true, kbCardSnaps: { k: null } }, false],
  ['another message has its id', { _qid: 'q' }, { content: 'otro' }, true],
  ['its own snapshots differ', { _qid: 'q', kbCardSnaps: {} }, { kbCardSnaps: { k: null } }, true],
  ['the same words came under another id', { _qid: 'q' }, { _qid: 'r' }, true],
  ['it has no id', {}, {}, true],
])('whether a message still waits when %s', (_name, fields, inHistory, waits) => {
  const message = queued('a', fields);
  expect(restoredQueue([message], [], [{ ...message, ...inHistory }])).toEqual(waits ? [message] : []);
});

test('what the panel holds comes once, as the very objects, behind the stored messages', () => {
  const held = [queued('nuevo', { _qid: 'n' }), queued('igual')];
  const queue = restoredQueue([queued('viejo', { _qid: 'v' }), queued('igual'), queued('igual')], held, []);
  expect(queue.map(({ text }) => text)).toEqual(['viejo', 'igual', 'igual', 'nuevo']);
  expect(queue.map((message) => held.indexOf(message))).toEqual([-1, 1, -1, 0]);
});
