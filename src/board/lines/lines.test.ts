/*
 * Checks how the pending answer lines of cards are settled against the stored chats. Each test
 * opens a page over an in-memory board, storage and manual clock, starts a check or confirms a
 * line directly, and reads the result from the very card objects it passed in. A line that is
 * found moves its key from rkPend to rk. The fake disk notes the keys of each request, so tests
 * can count requests and their sizes.
 */
import { expect, test } from 'vitest';
import { openCardBoard } from '../../../test/card-board.ts';
import { manualClock } from '../../../test/clock.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { card } from '../../../test/tasks.ts';
import type { CardAnswer, KanbanCard } from '../records.ts';
import { createSessionState } from '../session/state.ts';
import { createAnswerLines, type LinePorts } from './index.ts';

const START = 1000;

const answered = (id: string, answer: Partial<CardAnswer>, fields: Partial<KanbanCard> = {}) =>
  card(id, { column: 'done', runState: 'done', doneAnswer: { text: id, ...answer }, ...fields });

/** A page with these cards. `onDisk`: the lines in the chats; a function may also fail. */
function open(cards: KanbanCard[], onDisk: string[] | LinePorts['convLinesOnDisk'] = []) {
  const clock = manualClock(START);
  const storage = memoryStorage();
  const { ports, board } = openCardBoard(cards, clock);
  const asked: string[][] = [];
  let flushes = 0;
  const state = createSessionState();
  const textNow = () => JSON.stringify(ports.live.KB);
  const lines = createAnswerLines({
    session: { live: ports.live, state, saveKanban: ports.save, kbWriteNow: (() => ++flushes) as never },
    clock,
    storage,
    // With no `onDisk` this is a read that succeeded and found nothing, which is not the same as
    // `ok` false.
    async convLinesOnDisk(keys) {
      asked.push(keys);
      if (typeof onDisk === 'function') return onDisk(keys);
      return { ok: true, lines: keys.filter((key) => onDisk.includes(key)) };
    },
    repaint() {},
  });
  const keys = () => cards.map(({ doneAnswer }) => [doneAnswer?.rk, doneAnswer?.rkPend]);
  return { ...lines, clock, storage, board, asked, state, textNow, keys, flushes: () => flushes };
}

test('the card whose line is on disk shows it, at once on disk; another one of the same agent does not', async () => {
  const cards = [answered('a', { rkPend: 'c1|1' }), answered('b', { rkPend: 'c1|2' })];
  const page = open(cards, ['c1|2']);
  await page.kbCuraTarjetasPendientes();
  expect(page.keys()).toEqual([
    [undefined, 'c1|1'],
    ['c1|2', undefined],
  ]);
  expect([page.board.saves, page.flushes()]).toEqual([1, 1]);
});

test('that a line is there is no edit: no undo takes it back, and none is made of it', () => {
  const key = 'c1|"ñ"\\';
  // JSON escapes the quotes and the backslash of this key, so a search for its raw text in the
  // undo texts would miss it.
  const page = open([answered('a', { rkPend: key, rkPendAt: 5 }), answered('b', { rkPend: 'c1|2' })]);
  const text = page.textNow();
  Object.assign(page.state, { _kbLastSaved: text, kbUndo: [text, '{"boards":[]}'] });
  page.kbConfirmaLineaDeTarjetas([key, '']);
  expect(page.textNow()).not.toBe(text);
  expect([page.state._kbLastSaved, page.state.kbUndo]).toEqual([page.textNow(), [page.textNow(), '{"boards":[]}']]);

  // An older photo belongs to its line, also when no card waits for it any more.
  page.state.kbUndo[1] = text;
  // No card changes this time, only the old undo text, so the count of saves stays at the 1 of the
  // first call.
  page.kbConfirmaLineaDeTarjetas(key);
  expect([page.state.kbUndo[1], page.board.saves]).toEqual([page.textNow(), 1]);
});

test('a line that another writer’s edit of the card makes pending again is found again', async () => {
  const one = answered('a', { rkPend: 'c1|1' });
  const page = open([one], ['c1|1']);
  await page.kbCuraTarjetasPendientes();
  // The new answer has lost its rk, so a check that skipped keys it had found before would leave
  // it pending.
  one.doneAnswer = { text: 'a', rkPend: 'c1|1' };
  await page.kbCuraTarjetasPendientes();
  expect(page.keys()).toEqual([['c1|1', undefined]]);
});

test('thousands of lines are asked for in parts, and not again before a chat was written', async () => {
  const cards = Array.from({ length: 4500 }, (_, at) => answered(`k${at}`, { rkPend: `c1|${at}` }));
  const page = open(cards);
  await page.kbCuraTarjetasPendientes();
  await page.kbCuraTarjetasPendientes();
  // 4500 keys at 2000 a request make three requests. The second check adds none, as the first read
  // everything and found none.
  expect(page.asked.map(({ length }) => length)).toEqual([2000, 2000, 500]);

  page.kbTrasEscribir('c2');
  await page.clock.advance(300);
  expect(page.asked).toHaveLength(3);
  // Three writes in a burst end in one check, which adds three requests to the former three. The
  // write to c2 above freed none of the c1 keys.
  for (const _burst of [1, 2, 3]) page.kbTrasEscribir('c1');
  await page.clock.advance(300);
  expect(page.asked).toHaveLength(6);
});

test('requests during a check make one more', async () => {
  const page = open([answered('a', { rkPend: 'c1|1' })], async () => {
    throw new Error('No disk');
  });
  const check = page.kbCuraTarjetasPendientes();
  expect(page.pendingLineCheck()).toBe(check);
  for (const _request of [1, 2, 3]) expect(page.kbCuraTarjetasPendientes()).toBe(check);
  await page.clock.advance(0);
  // The first run, and one more for all three requests. A disk that throws neither stops the
  // repeat nor leaves a check pending.
  expect([page.asked.length, page.pendingLineCheck()]).toEqual([2, null]);
});

const inReview = { column: 'review', runState: 'idle' } as const;

// A missing line is given up only for a card in review whose rkPendAt is not this page's: 999,
// 1001 and none at all count as left behind, 1000 does not.
test.each<[what: string, card: KanbanCard, isAskedFor: boolean]>([
  ['that an earlier page left', answered('a', { rkPend: 'c1|1', rkPendAt: START - 1 }, inReview), true],
  [
    'that an earlier page left while the clock was ahead',
    answered('a', { rkPend: 'c1|1', rkPendAt: START + 1 }, inReview),
    true,
  ],
  ['of an older version', answered('a', { rkPend: 'c1|1' }, inReview), true],
  ['of this page', answered('a', { rkPend: 'c1|1', rkPendAt: START }, inReview), false],
  ['of a card that is done', answered('a', { rkPend: 'c1|1', rkPendAt: 1 }), false],
])('a line %s and that no chat has', async (_what, one, isAskedFor) => {
  const page = open([one]);
  await page.kbCuraTarjetasPendientes();
  expect([one.lineaRevisarPendiente, one.doneAnswer?.rkPend]).toEqual(
    isAskedFor ? [true, undefined] : [undefined, 'c1|1'],
  );

  // The same card as in the third case keeps its key here, because a failed read does not prove a
  // line missing.
  const failing = open([answered('a', { rkPend: 'c1|1' }, inReview)], async () => ({ ok: false, lines: [] }));
  await failing.kbCuraTarjetasPendientes();
  expect(failing.keys()).toEqual([[undefined, 'c1|1']]);
});

// No stored history at all counts as an empty one, so the line is lost. Text that breaks off
// cannot be read, so the line stays undecided.
test.each<[stored: string | null, isFound: boolean, isLost: boolean]>([
  ['[{"role":"assistant","appRk":"zuv|1"}]', true, false],
  ['[{"role":"assistant"}]', false, true],
  [null, false, true],
  ['[{"role":', false, false],
])('the manager’s lines are those of its stored history: %s', async (stored, isFound, isLost) => {
  const one = answered('a', { rkPend: 'zuv|1' }, inReview);
  const page = open([one]);
  if (stored) page.storage.setItem('zuvHistory', stored);
  await page.kbCuraTarjetasPendientes();
  expect([page.keys()[0]?.[0], Boolean(one.lineaRevisarPendiente)]).toEqual([isFound ? 'zuv|1' : undefined, isLost]);
  // Keys that begin with zuv| are looked up in storage and never reach convLinesOnDisk.
  expect(page.asked).toEqual([]);
});
