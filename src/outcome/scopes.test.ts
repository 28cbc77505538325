import { expect, test } from 'vitest';
import type { ChatMessage } from '../conversations/records.ts';
import type { DeliveryScope } from '../conversations/reply-fields.ts';
import { cubre, deliveryScopes, sameScopes } from './scopes.ts';

const task = (fields: Partial<ChatMessage>): ChatMessage => ({
  role: 'user',
  content: 'Yes. Fix it',
  _taskExecution: 't',
  ...fields,
});
const scope = (cardId: string | null, executionId: string | null = null) => ({ owner: 't', cardId, executionId });

test("a card's execution is the turn's, else that of the snapshot", () => {
  const snapshot = { title: '', content: '', executionId: 'old' };
  const cards = new Map([
    ['a', { executionId: 'new' }],
    ['b', null],
    ['constructor', null],
  ]);
  const grouped = task({
    _ownedCardIds: ['b', 'unfrozen'],
    kbCardIds: ['a', 'b'],
    kbCard: 'constructor',
    kbCardSnaps: { a: snapshot, b: snapshot },
  });
  expect(deliveryScopes([grouped, task({ kbCard: 'a' }), task({})], cards)).toStrictEqual([
    { ...scope('b', 'old'), grouped: true },
    { ...scope('a', 'new'), grouped: true },
    { ...scope('constructor'), grouped: true },
    { ...scope('a', 'new'), grouped: false },
    scope(null),
  ]);
});

test('waiting and completed cards count only when they are selected, retired ones never', () => {
  const tasks = [
    task({
      kbCardIds: ['live', 'waits', 'done', 'retired'],
      _taskWaitingUser: { entries: [], ids: ['waits'], reason: '' },
      _reviewCompletedCardIds: ['done'],
      _retiredCardIds: ['retired'],
    }),
    task({}),
  ];
  const ids = (selected?: string[]) => deliveryScopes(tasks, null, selected).map(({ cardId }) => cardId);
  expect(ids()).toEqual(['live', null]);
  expect(ids(['waits', 'done', 'retired'])).toEqual(['waits', 'done']);
});

test('a note to a task of the turn is delivered with it, and alone once that task has ended', () => {
  const note = task({ _taskExecution: 'n', _duenos: ['t'] });
  expect(deliveryScopes([task({ kbCard: 'a' }), note])).toMatchObject([scope('a')]);
  expect(deliveryScopes([note])).toEqual([{ ...scope(null), owner: 'n' }]);
});

test('a task behind an answer does not own the card that was answered', () => {
  const mixed = task({ kbCard: 'a', _waitReplyApplied: true, _waitReplyTask: 'Fix it' });
  expect(deliveryScopes([mixed])).toEqual([scope(null)]);
});

const [A, B] = [scope('a', '1'), scope('b', '1')];

test.each<[string, DeliveryScope[] | undefined, DeliveryScope[] | undefined, boolean, boolean]>([
  ['another order and grouping', [A, B], [B, { ...A, grouped: true }], true, true],
  ['a part', [A, B], [B], false, true],
  ['more', [A], [A, B], false, false],
  ['another execution', [A], [scope('a', '2')], false, false],
  ['empty lists', [], [], false, false],
  ['missing lists', undefined, undefined, false, false],
])('comparing scopes: %s', (_name, outer, inner, same, covered) => {
  expect([sameScopes(outer, inner), cubre(outer, inner)]).toEqual([same, covered]);
});
