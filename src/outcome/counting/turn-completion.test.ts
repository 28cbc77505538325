import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, task, user, waitingFor } from '../../../test/tasks.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { LongPlan } from '../../plans/records.ts';

const done = (...ids: string[]) => ids.map((id) => `@@ZUV:kanban_done:[${id}]@@`).join('');
const report = (counts: string, id = '') => `@@ZUV:progreso:${id && `[${id}]:`}${counts}@@`;
const counted = (id: string, fields?: Partial<KanbanCard>) => card(id, { title: 'Revisa 300 fichas', ...fields });

/** A turn of the request "r1" over these tasks, with all cards of the board bound to it, and its own unless they say. */
function begin(history: ChatMessage[], cards: KanbanCard[] = [], plan?: Partial<LongPlan>) {
  const board = memoryBoard(cards);
  const opened = openRunner({ outcome: {}, board });
  const talk = opened.chat(history);
  const { tasks, outcome } = opened.runner;
  talk.panel.reqId = 'r1';
  for (const one of cards) one.agentConvId ??= 'c1';
  tasks.freezeTurnTasks(talk.host);
  for (const one of cards) one.runReqId ??= 'r1';
  if (plan) talk.host.setPlan({ ...PLAN_LARGO.nuevo({ total: 300 }), ...plan });
  return { ...opened, ...talk, cards, board, complete: (reply: string) => outcome.completionForTurn(reply, talk.host) };
}

const withCards = (...kbCardIds: string[]) => user('Haz esto', { kbCardIds });

test.each<[what: string, cards: KanbanCard[], reply: string, complete: boolean]>([
  ['a card that is called done', [card('k1')], done('k1'), true],
  ['no card that is not', [card('k1')], 'Hecho', false],
  ['not one of two', [card('k1'), card('k2')], done('k1'), false],
  ['its card, whatever else it calls done', [card('k1')], done('k1', 'k9'), true],
  ['no card by calling another one done', [card('k1')], done('k9'), false],
  ['a count that is full', [counted('k1')], done('k1') + report('300/300'), true],
  ['no count that is not', [counted('k1')], done('k1') + report('40/300'), false],
  ['no count whose total shrank', [counted('k1')], done('k1') + report('40/40'), false],
  ['no count whose total grew', [counted('k1')], done('k1') + report('300/400'), false],
  ['no two counts by one report', [counted('k1'), counted('k2')], done('k1', 'k2') + report('300/300'), false],
  [
    'two counts by two',
    [counted('k1'), counted('k2')],
    done('k1', 'k2') + report('300/300', 'k1') + report('300/300', 'k2'),
    true,
  ],
  ['a number of the title that the rest takes back', [counted('k1', { content: 'por hora' })], done('k1'), true],
  ['no number of the body alone', [card('k1', { content: '<p>Revisa</p><p>300 fichas</p>' })], done('k1'), false],
])('the turn has completed %s', (_what, cards, reply, complete) => {
  const ids = cards.map(({ id }) => id);
  expect(begin([withCards(...ids)], cards).complete(reply).complete).toBe(complete);
});

test.each<[what: string, isLeft: boolean, change: (card: KanbanCard, cards: KanbanCard[]) => unknown]>([
  ['edited', true, (one) => Object.assign(one, { content: 'y la cocina' })],
  ['played again', true, (one) => Object.assign(one, { executionId: 'e2' })],
  ['taken by another turn', true, (one) => Object.assign(one, { runReqId: 'r2' })],
  ['loaded anew with its board', true, (one, cards) => cards.splice(0, 1, { ...one })],
  ['given to another agent', false, (one) => Object.assign(one, { agentConvId: 'c9' })],
  ['deleted', false, (_one, cards) => cards.pop()],
])(
  'a card is not completed that was %s since the turn began; it is still work of the turn: %s',
  (_what, isLeft, change) => {
    const { cards, complete } = begin([withCards('k1')], [card('k1')]);
    expect(complete(done('k1')).complete).toBe(true);
    for (const one of cards) change(one, cards);
    const { states, ...after } = complete(done('k1'));
    expect([after.complete, states.some((state) => state.complete || state.dispatchMatches)]).toEqual([!isLeft, false]);
  },
);

test("a card of nobody or of another agent is no work of the turn, until it is given to the turn's own", () => {
  const [free, other] = [card('k1', { agentConvId: '' }), card('k2', { agentConvId: 'c9' })];
  const { complete } = begin([withCards('k1', 'k2')], [free, other]);
  expect(complete(done('k1', 'k2'))).toMatchObject({ complete: true, states: [] });
  free.agentConvId = 'c1';
  expect(complete(done('k1', 'k2'))).toMatchObject({ complete: false, states: [{ complete: false }] });
});

test('a card is not completed that was edited since an earlier turn of its task', () => {
  const taken = { title: 'k1', content: 'sin la cocina', executionId: 'e1' };
  const order = user('Haz esto', { kbCardIds: ['k1'], kbCardSnaps: { k1: taken } });
  expect(begin([order], [card('k1')]).complete(done('k1')).complete).toBe(false);
});

test('a receipt stands in for "done", as long as the card is what it names', () => {
  const receipt = { cardId: 'k1', scope: '["k1",""]', executionId: 'e1', agentConvId: 'c1', requestId: 'r0' };
  const closed = card('k1', { column: 'done', runState: 'done', runReqId: 'r0', completionReceipt: receipt });
  const { complete } = begin([withCards('k1', 'k2')], [closed, card('k2')]);
  expect(complete(done('k2'))).toMatchObject({ complete: true, states: [{ alreadyComplete: true, receipt }, {}] });
  closed.completionReceipt = { ...receipt, requestId: 'r9' };
  expect(complete(done('k2')).complete).toBe(false);
});

test('a count goes on with its card, and begins anew with another task or run', () => {
  const stored = { cuenta: 300, total: 400, origen: 'Revisa 300 fichas: ', executionId: 'e1' };
  const [one, edited, replayed] = [
    counted('k1', { completionProgress: stored }),
    counted('k2', { completionProgress: { ...stored, origen: 'Revisa 400 fichas: ' } }),
    counted('k3', { completionProgress: { ...stored, executionId: 'e0' } }),
  ];
  const { complete } = begin([withCards('k1', 'k2', 'k3')], [one, edited, replayed]);
  expect(complete('').states.map(({ requiredTotal }) => requiredTotal)).toEqual([400, 300, 300]);
});

test('a long task is read once, and again when it was changed', () => {
  const one = counted('k1');
  const { complete, board } = begin([withCards('k1')], [one]);
  let reads = 0;
  board.kbText = (html) => {
    reads++;
    return html;
  };
  const totals = ['', '', 'Revisa 400 fichas'].map((title) => {
    if (title) one.title = title;
    return complete('').states[0]?.requiredTotal;
  });
  expect([reads, totals]).toEqual([1, [300, 300, 400]]);
});

test.each<[what: string, history: ChatMessage[], reply: string, complete: boolean]>([
  ['that counts nothing', [user('Pinta')], 'Hecho', true],
  ['whose count is full', [user('Revisa 300 fichas')], report('300/300'), true],
  ['whose count is not', [user('Revisa 300 fichas')], report('299/300'), false],
  ['without a word of its count', [user('Revisa 300 fichas')], 'Hecho', false],
  ['that "sigue" continues', [task('Revisa 300 fichas'), user('sigue')], report('300/300'), true],
  ['that "sigue" continues, unfinished', [task('Revisa 300 fichas'), user('sigue')], 'Hecho', false],
  ['while an earlier one waits', [task('Revisa 300 fichas', waitingFor([])), user('Pinta')], 'Hecho', true],
  [
    'while an earlier one stands still',
    [task('Revisa 300 fichas', { _taskCountStalled: true }), user('Pinta')],
    '',
    true,
  ],
])('a task without cards %s', (_what, history, reply, complete) => {
  expect(begin(history).complete(reply).complete).toBe(complete);
});

test('parked cards hold no turn back but the one that they are parked in', () => {
  const parked = counted('k1', { column: 'review' });
  const { complete, cards } = begin([task('Revisa 300 fichas', { kbCardIds: ['k1'] }), user('Pinta')], [parked]);
  expect(complete('Hecho')).toMatchObject({ complete: true, states: [] });

  const own = begin([withCards('k2')], [card('k2')]);
  for (const one of own.cards) own.board.kbAParaRevisar(one, '');
  expect(own.complete('').states).toHaveLength(1);
  expect(cards).toEqual([parked]);
});

test.each<[what: string, plan: Partial<LongPlan>, reply: string, expected: object]>([
  ['of this task', { origen: 'Pinta la casa' }, report('40/300', 'k1'), { complete: false, report: { hechos: 40 } }],
  ['of this task, full', { origen: 'Pinta la casa' }, report('300/300', 'k1'), { complete: true }],
  ['of an earlier task', { origen: 'Revisa' }, report('40/300', 'k1'), { complete: true, plan: null, report: null }],
  ['that is closed', { origen: 'Pinta la casa', abierto: false }, '', { complete: true, plan: null }],
  [
    'of its card',
    { cardId: 'k1', executionId: 'e1' },
    report('40/300', 'k1'),
    { complete: false, report: { hechos: 40 } },
  ],
  [
    'of an earlier run of its card',
    { cardId: 'k1', executionId: 'e0' },
    report('40/300', 'k1'),
    { complete: true, plan: null },
  ],
])('a long plan %s', (_what, plan, reply, expected) => {
  const order = user('Pinta  la casa', { kbCardIds: ['k1'] });
  expect(begin([order], [card('k1')], plan).complete(done('k1') + reply)).toMatchObject(expected);
});

test('nothing proves that a card is gone while there is no board', () => {
  const { board, complete } = begin([withCards('k1')], [card('k1')]);
  Object.assign(board, { isLoaded: () => false, cards: () => [] });
  expect(complete(done('k1')).complete).toBe(true);
});
