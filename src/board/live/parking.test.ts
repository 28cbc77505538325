/*
 * Checks how the moves of parking.ts change the lists of a board and the marks of a card. Each
 * test fills the columns of a normalized document from strings, one letter per card, calls a move,
 * and compares the lists, joined back to strings, and the card's own fields. The clock reads 1000,
 * so a fresh stamp differs from an older one such as 5.
 */
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import type { KanbanCard } from '../records.ts';
import { kbNormalize } from './normalize.ts';
import { kbAParaRevisar, kbAparcadasEnSuSitio, kbATrabajando, kbEnHechos } from './parking.ts';

const clock = manualClock(1000);

/** A board whose columns list these cards, each named by a letter. */
function boardWith(order: Record<string, string>, fields: Record<string, Partial<KanbanCard>> = {}) {
  const document = kbNormalize(null, clock);
  const [board] = document.boards;
  if (!board) throw new Error('A normalized document has a board.');
  for (const [colId, ids] of Object.entries(order)) {
    board.cardOrder[colId] = [...ids];
    // A letter listed in two columns is one card, and the later entry sets its `column`: with `{
    // done: 'a', progress: 'ba' }` card a says "progress". `fields` is spread last and wins over
    // these defaults.
    for (const id of ids) board.cards[id] = { id, column: colId, runState: 'idle', ...fields[id] } as KanbanCard;
  }
  const orderNow = () => Object.fromEntries(Object.entries(board.cardOrder).map(([id, ids]) => [id, ids.join('')]));
  return { document, board, orderNow, one: (id: string) => board.cards[id] as KanbanCard };
}

test.each<[what: string, order: Record<string, string>, card: Partial<KanbanCard>, moved: boolean, review: string]>([
  ['goes from "En proceso" to the top', { progress: 'xa', review: 'b' }, {}, true, 'ab'],
  ['stays where the user planned it', { waiting: 'a', review: 'b' }, { noAutoRecover: true }, false, 'b'],
  ['stays done', { done: 'a', review: 'b' }, {}, false, 'b'],
  ['stays at its place among the parked ones', { review: 'ba' }, {}, false, 'ba'],
  ['that is also listed at work is taken from there', { review: 'b', waiting: 'a', progress: 'a' }, {}, true, 'ab'],
])('a card to park %s', (_what, order, fields, moved, review) => {
  const { document, one, orderNow } = boardWith(order, { a: fields });
  expect(kbAParaRevisar(document, one('a'), 'x'.repeat(500), clock)).toBe(moved);
  expect(orderNow().review).toBe(review);
  // A parked card must leave all the other lists, not just the one at work: 'xa' becomes 'x', and
  // a second listing in "waiting" goes too.
  if (moved) expect(orderNow()).toMatchObject({ waiting: '', progress: order.progress?.replace('a', '') });
  // The reason of 500 characters is cut to 300 before it is stored.
  if (moved) expect(one('a')).toMatchObject({ column: 'review', aparcadaEn: 1000, revisarMotivo: 'x'.repeat(300) });
});

test('a park without a reason forgets the one before', () => {
  const { document, one } = boardWith({ progress: 'a' }, { a: { revisarMotivo: 'Antes' } });
  expect(kbAParaRevisar(document, one('a'), '', clock)).toBe(true);
  expect(one('a')).not.toHaveProperty('revisarMotivo');
});

test('a board without "Para revisar" gets none: the card is marked where it stands', () => {
  const { document, board, one, orderNow } = boardWith({ progress: 'a' });
  board.cols = board.cols.filter(({ id }) => id !== 'review');
  // The list goes with the column. The exact comparison at the end would show a review list that
  // was created again as an extra key.
  delete board.cardOrder.review;
  // The first call marks the card. The second finds the mark with the same reason on a card that
  // is not running, so it reports no change.
  expect([kbAParaRevisar(document, one('a'), 'M', clock), kbAParaRevisar(document, one('a'), 'M', clock)]).toEqual([
    true,
    false,
  ]);
  expect(one('a')).toMatchObject({ column: 'progress', paraRevisarAqui: true, revisarMotivo: 'M' });
  kbAparcadasEnSuSitio(document, clock);
  expect(orderNow()).toEqual({ waiting: '', progress: 'a', done: '' });
});

test('a card at work stands once, on top of "En proceso"', () => {
  const { document, one, orderNow } = boardWith({ done: 'a', progress: 'ba' }, { a: { runReqId: 'old' } });
  // Two listings do not count as standing at work, so the first call takes the card out of both
  // lists and puts it on top: 'ba' becomes 'ab'. The second finds it there once and running, and
  // returns false.
  expect([kbATrabajando(document, one('a'), clock), kbATrabajando(document, one('a'), clock)]).toEqual([true, false]);
  expect(orderNow()).toMatchObject({ progress: 'ab', done: '' });
  expect(one('a')).toMatchObject({ column: 'progress', runState: 'running', runReqId: null });
});

test('whatever road parked cards took, they rest in "Para revisar", and done ones stay done', () => {
  // Card a has no stamp and stays. Cards b and c are stamped but not in review: they are collected
  // in that order and reversed onto the top, which gives 'cb' before 'de'. Cards d and e are in
  // review and done at once, and review wins. Card f is only done, so it loses its stamp instead
  // of moving.
  const { document, one, orderNow } = boardWith(
    { waiting: 'a', progress: 'bc', review: 'de', done: 'fde' },
    { b: { aparcadaEn: 5, runState: 'running' }, c: { aparcadaEn: 5 }, f: { aparcadaEn: 5, runState: 'done' } },
  );
  one('d').runState = 'running';
  kbAparcadasEnSuSitio(document, clock);
  expect(orderNow()).toEqual({ waiting: 'a', progress: '', review: 'cbde', done: 'f' });
  // A stamp that is there is kept, so b and c stay at 5, while d and e get the clock's 1000. The
  // running b and d come to rest as idle.
  expect([...'bcde'].map((id) => one(id))).toMatchObject(
    [5, 5, 1000, 1000].map((aparcadaEn) => ({ aparcadaEn, runState: 'idle', column: 'review' })),
  );
  expect(one('f')).not.toHaveProperty('aparcadaEn');
});

test('without a list of done cards, their own word counts', () => {
  const { board, one } = boardWith({ done: 'a', waiting: 'b' });
  delete board.cardOrder.done;
  expect([kbEnHechos(board, one('a')), kbEnHechos(board, one('b'))]).toEqual([true, false]);
  // With no done column at all, the card's own `column` no longer counts.
  expect(kbEnHechos({ ...board, cols: [] }, one('a'))).toBe(false);
});
