import { expect, test } from 'vitest';
import { mergeConv } from '../merge.ts';
import { proofsHold } from '../proof-check.ts';
import type { ChatMessage } from '../records.ts';
import { checkpointIn, patchOf, taskProofOf } from './sent.ts';

const ENTRY = { id: 'c1', title: 'Plan', titleCustom: false, updatedAt: 5 };
const STORED = { lastError: 'error', state: 'errored' } as const;

test('a save removes what ended, keeps what the page does not know, and leaves the history as it is', () => {
  const history: ChatMessage[] = [
    { role: 'user', content: 'nota', _system: true },
    { role: 'assistant', content: '⚠ error', _retried: true },
  ];
  const entry = { ...ENTRY, pendingActs: [], lastModels: [], lastError: '', reintentando: 'Se cortó' };
  const before = { id: 'c1', userStopped: 1 as const, pendingActs: ['ls'], lastModels: ['Opus'], folder: '/a' };
  expect(mergeConv(before, patchOf(entry, history, STORED))).toStrictEqual({
    ...ENTRY,
    ...STORED,
    folder: '/a',
    lastModels: ['Opus'],
    waitingForUser: false,
    stuckRestarts: 0,
    stuckJudged: 0,
    stuckTold: false,
    lastSummary: '',
    messages: [{ role: 'assistant', content: '⚠ error' }],
  });
  expect(history[1]?._retried).toBe(true);
});

test.each<Partial<ChatMessage>>([
  {},
  { text: '' },
  { text: 'corto', _waitReplyTask: 'resto', _waitReplyApplied: true, _ownedCardIds: ['k'], kbCardSnaps: { k: null } },
  { _reviewWordLimit: 9, _reviewCounts: [{ id: 'k', total: 3 }], _reviewCompletedCardIds: ['j'], _taskBatchId: 'b' },
])('the store accepts the proof of a task that it holds (%#)', (fields) => {
  const task: ChatMessage = { role: 'user', content: 'hazlo', _taskExecution: 't1', _taskPending: true, ...fields };
  expect(proofsHold({ id: 'c1', messages: [task] }, { verifyTasks: [taskProofOf(task)] })).toBe(true);
});

test('only the very text of a recovery copy is a checkpoint', () => {
  const note: ChatMessage = { role: 'assistant', content: 'intento', _qid: 'q1' };
  const copies = [JSON.stringify(note), JSON.stringify({ ...note, content: 'otro' }), '{"role"', 'null', null];
  expect(copies.map((copy) => checkpointIn([note], copy) === note)).toEqual([true, false, false, false, false]);
});
