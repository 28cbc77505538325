/*
 * Checks `proofsHold` against a chat of a single message, built by laying each case's fields over
 * `TASK`. The first table changes one field at a time, on the message, on the proof or on both.
 * The second tries whole sets of proofs, with the malformed ones that must fail. `PROOF` mirrors
 * `TASK` as it stands, so a mismatch comes from the case itself.
 */
import { expect, test } from 'vitest';
import { proofsHold } from './proof-check.ts';
import type { SaveProofs } from './proofs.ts';
import type { ChatMessage } from './records.ts';

const TASK: ChatMessage = { role: 'user', content: 'do it', _qid: 'q1', _taskExecution: 't1', _taskPending: true };
/**
 * Has no `waitReplyOnly`, `wordLimit` or `counts`: a field missing here has to equal one missing
 * in the message.
 */
const PROOF = { id: 't1', text: 'do it', remainingTask: null, waitReplyApplied: false, ids: [], snapshots: {} };

const holds = (message: object, proofs: object) =>
  proofsHold({ id: 'a', messages: [{ ...TASK, ...message }] }, proofs as SaveProofs);

test.each<[keyof ChatMessage, string, unknown]>([
  ['_taskExecution', 'id', 't2'],
  ['text', 'text', 'shown'],
  ['_waitReplyTask', 'remainingTask', 'rest'],
  ['_waitReplyApplied', 'waitReplyApplied', true],
  ['_waitReplyOnly', 'waitReplyOnly', true],
  ['_ownedCardIds', 'ids', ['k']],
  ['kbCardSnaps', 'snapshots', { k: { title: 'card' } }],
  ['_taskWaitingUser', 'waitingForUser', { reason: 'why' }],
  ['_reviewWordLimit', 'wordLimit', 0],
  ['_reviewCounts', 'counts', [{ id: 'k', total: 2 }]],
  ['_reviewCompletedCardIds', 'completedIds', ['k']],
  ['_taskBatchId', 'batchId', 'b1'],
])('a task proof compares %s', (field, mirror, value) => {
  // Changed on both sides the pair holds; changed in the proof or the message alone it fails. So a
  // word limit of 0 must differ from none.
  const changed = { verifyTasks: [{ ...PROOF, [mirror]: value }] };
  expect(holds({ [field]: value }, changed)).toBe(true);
  expect(holds({}, changed)).toBe(false);
  expect(holds({ [field]: value }, { verifyTasks: [PROOF] })).toBe(false);
});

test.each<[string, object, object, boolean]>([
  [
    'all three kinds',
    { appRk: 'k' },
    { verifyRk: 'k', verifyTasks: [PROOF], verifyQueue: [{ ...TASK, appRk: 'k' }] },
    true,
  ],
  ['a finished task', { _taskPending: false }, { verifyTasks: [PROOF] }, false],
  ['an answer in place of the task', { role: 'assistant' }, { verifyTasks: [PROOF] }, false],
  ['a task without an id', { _taskExecution: undefined }, { verifyTasks: [{ ...PROOF, id: undefined }] }, false],
  ['tasks that are no list', {}, { verifyTasks: PROOF }, false],
  ['a message without an id', { _qid: undefined }, { verifyQueue: [{ ...TASK, _qid: undefined }] }, false],
  ['keys in another order', {}, { verifyQueue: [{ _qid: 'q1', ...TASK }] }, false],
])('proofs with %s', (_, message, proofs, expected) => {
  // Without the checks for an id, both cases with an undefined id would match, as undefined equals
  // undefined. The reordered message fails because its JSON text starts with `_qid` instead of
  // `role`.
  expect(holds(message, proofs)).toBe(expected);
});
