import { expect, test } from 'vitest';
import type { ChatMessage } from './records.ts';
import { esperaPropia, lastIsUnanswered, tareaCortada } from './unanswered.ts';

const TASK: ChatMessage = { role: 'user', content: 'Fix it' };
const REPLY: ChatMessage = { role: 'assistant', content: 'Fixed' };
const REJECTED = { _hidden: true, _reviewRejectedOwners: ['t'] };

test.each<Partial<ChatMessage>>([
  { role: 'user', _system: true },
  { role: 'user', _shared: true },
  { _shared: true },
  { _aviso: true },
  { content: '⟦COMPACT_NOTE⟧ [older history]' },
  { role: 'user', _verifier: true, content: '[HOST REVIEW: again]' },
  { _verifier: true, content: '[Retired internal note]' },
  { _reviewStatus: 'running' },
  { _hidden: true, _directiveIntent: { requestId: 'r', scopes: [], names: ['kanban_add'] } },
  REJECTED,
])('%j neither asks nor answers', (fields) => {
  const note = { ...REPLY, ...fields };
  expect([[TASK, note], [TASK, REPLY, note], [note]].map(lastIsUnanswered)).toEqual([true, false, false]);
});

test.each<Partial<ChatMessage>>([
  { role: 'user', _hidden: true },
  { role: 'user', _verifier: true, content: '[HOST REVIEWER]' },
  { role: 'user', content: '[HOST REVIEW]' },
  { ...REJECTED, role: 'user' },
  { ...REJECTED, toolActions: ['edited a file'] },
  { _hidden: true },
])('%j decides by its role', (fields) => {
  const asks = fields.role === 'user';
  expect(lastIsUnanswered([asks ? REPLY : TASK, { ...REPLY, ...fields }])).toBe(asks);
});

test('an error that is being continued leaves the task open, also behind earlier errors, until a reply follows', () => {
  const error = { ...REPLY, content: '⚠ error' };
  const continued = [
    { ...error, _retried: true },
    { ...TASK, _system: true },
  ];
  const histories = [
    [TASK, error],
    [TASK, ...continued],
    [TASK, error, ...continued],
    [TASK, ...continued, REPLY],
  ];
  expect(histories.map(lastIsUnanswered)).toEqual([false, true, true, false]);
});

test('a panel waits by itself while a flag or a timer is set', () => {
  for (const timer of ['_apiRetryTimer', '_corteTimer']) expect(esperaPropia({ [timer]: () => {} }), timer).toBe(true);
  expect(esperaPropia({ _waitingTokens: true })).toBe(true);
  expect(esperaPropia({ _waitingTokens: false, _apiRetryTimer: null })).toBe(false);
});

test('an unanswered task is cut unless it is known to wait on the user', () => {
  const fails = () => {
    throw new Error('no board');
  };
  expect([() => false, () => true, fails].map((waits) => tareaCortada({}, [TASK], waits))).toEqual([true, false, true]);
  expect(tareaCortada({}, [TASK, REPLY], fails)).toBe(false);
});
