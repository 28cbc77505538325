import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import { storedQueue, storeQueue } from '../../../conversations/record/stored-queues.ts';
import type { ChatMessage, QueuedMessage } from '../../../conversations/records.ts';

const batch = (text: string, more?: Partial<ChatMessage>): ChatMessage => ({
  role: 'user',
  content: text,
  text,
  ts: 1,
  _qid: text,
  _taskBatchId: 'b',
  _taskPending: true,
  ...more,
});
const queued = (text: string): QueuedMessage => ({ role: 'user', content: text, text, ts: 1, _qid: text });
const ANSWER: ChatMessage = { role: 'assistant', content: 'R' };
const THREE = ['uno', 'dos', 'tres'].map((text) => batch(text));

const KEPT = { left: 3, waiting: ['cuatro'] };
const RETURNED = { left: 1, waiting: ['dos', 'tres', 'cuatro'] };

test.each<[string, ChatMessage[], string, typeof KEPT]>([
  ['of one batch', THREE, 'c1', RETURNED],
  [
    'with a notice between them',
    [...THREE, { role: 'assistant', content: '⟦COMPACT_NOTE⟧' }],
    'c1',
    { ...RETURNED, left: 2 },
  ],
  ['that the queue let go one by one', [...THREE.slice(0, 2), batch('tres', { _deCola: true })], 'c1', KEPT],
  ['of which one was stopped', [...THREE.slice(0, 2), batch('tres', { _taskStopped: true })], 'c1', KEPT],
  ['without a batch', THREE.map(({ _taskBatchId, ...message }) => message), 'c1', KEPT],
  ['without a batch, of the loop agent', THREE.map(({ _taskBatchId, ...message }) => message), '__loops__', RETURNED],
  ['not yet marked, of the manager', THREE.map(({ _taskPending, ...message }) => message), '__zuv__', RETURNED],
  ['that already wait again', THREE, 'c1', RETURNED],
])('unanswered messages %s', (name, messages, key, expected) => {
  const { runner, storage } = openRunner();
  const stored = name.includes('already') ? ['dos', 'tres', 'cuatro'] : ['cuatro'];
  storeQueue(storage, key, stored.map(queued));
  const history = [batch('vieja'), ANSWER, ...structuredClone(messages)];
  expect(runner.queue.devuelveLoteViejo(history, key)).toBe(expected !== KEPT);
  const queue = storedQueue(storage, key);
  expect({ left: history.length - 2, waiting: queue?.map(({ text }) => text) }).toEqual(expected);
  expect(queue?.every((message) => !('_taskPending' in message))).toBe(true);
});

test('nothing leaves the history when the queue cannot take it', () => {
  const { runner, storage } = openRunner();
  storage.setItem('panelQueues', '{"c1":[');
  expect(runner.queue.devuelveLoteViejo([...THREE], 'c1')).toBe(false);
  expect(storage.getItem('panelQueues')).toBe('{"c1":[');
  storage.removeItem('panelQueues');
  storage.setItem = () => {
    throw new Error('full');
  };
  expect(runner.queue.devuelveLoteViejo([...THREE], 'c1')).toBe(false);
});
