/*
 * Gives the start sweep a board of one idle card and checks what becomes of it: its column, its
 * reason, the request for a review line, the sweep's answer and the number of saves. One table has
 * cards that must go to review, the other cards that must stay, with values on both sides of a
 * limit, such as 5 rests against 4. The last test calls one sweep three times over a growing list,
 * because whether it has run is kept inside the sweep.
 */
import { expect, test } from 'vitest';
import { openCardBoard } from '../../../test/card-board.ts';
import { manualClock } from '../../../test/clock.ts';
import { card } from '../../../test/tasks.ts';
import type { KanbanCard } from '../records.ts';
import { createStartSweep } from './start-sweep.ts';

/**
 * The tables are set against this time: a nudgeAfter of 1000 is already due, one of 1001 is not.
 */
const clock = manualClock(1000);

function sweep(fields: Partial<KanbanCard>) {
  const one = card('k1', { runState: 'idle', ...fields });
  const { board, ports } = openCardBoard([one], clock);
  // Fields are evaluated in order, so the saves are read after the sweep has run.
  return { one, hasChanged: createStartSweep(ports)(), saves: board.saves };
}

const UNFINISHED = 'quedó a medias; revisa lo hecho y pulsa ▶ para seguir, o márcala como hecha';
const waitingForUser = { reason: '¿Azul?' };

test.each<[what: string, card: Partial<KanbanCard>, reason: string]>([
  ['that may not start by itself', { noAutoRecover: true }, UNFINISHED],
  ['past its last rest', { restCount: 5 }, UNFINISHED],
  ['that was asked often enough and rested', { cierreCount: 2, restCount: 1, nudgeAfter: 1000 }, UNFINISHED],
  ['that waits for an answer', { waitingForUser, reviewParked: true }, 'responde en su chat: ¿Azul?'],
  [
    'that an earlier version had wait for ▶',
    { column: 'review', waitingForUser, revisarMotivo: 'responde y pulsa ▶: ¿Azul?' },
    'responde en su chat: ¿Azul?',
  ],
  ['of the former review', { reviewParked: true }, expect.stringMatching(/^revisa lo hecho \(la dejó aquí/)],
  ['that was parked without a line', { column: 'review', noAutoRecover: true }, UNFINISHED],
])('a card %s is the user’s to review', (_what, fields, reason) => {
  const { one, hasChanged, saves } = sweep(fields);
  expect(one).toMatchObject({ column: 'review', revisarMotivo: reason, lineaRevisarPendiente: true });
  expect(one).not.toHaveProperty('reviewParked');
  expect([hasChanged, saves]).toEqual([true, 1]);
});

// Most rows carry a mark or a count that would have the card given up, so that it is another
// condition that keeps it in place.
test.each<[what: string, card: Partial<KanbanCard>]>([
  ['at work', { runState: 'running', noAutoRecover: true }],
  ['that the user stopped', { paradaPorTi: true, noAutoRecover: true }],
  ['that is done', { column: 'done', noAutoRecover: true }],
  ['that the user planned', { column: 'waiting', noAutoRecover: true }],
  ['at its last rest', { restCount: 4 }],
  ['that was never left to rest', { cierreCount: 2, verifyCount: 1 }],
  ['that is to be woken', { cierreCount: 2, restCount: 1, nudgeAfter: 1001 }],
  ['whose line is there', { column: 'review', waitingForUser, doneAnswer: { text: '', rk: 'c1|1' } }],
])('a card %s stays', (_what, fields) => {
  const { one, hasChanged, saves } = sweep(fields);
  expect([one.column, one.lineaRevisarPendiente]).toEqual([fields.column ?? 'progress', undefined]);
  expect([hasChanged, saves]).toEqual([false, 0]);
});

test('it runs once, as soon as there is a card', () => {
  const cards: KanbanCard[] = [];
  const run = createStartSweep(openCardBoard(cards).ports);
  const answers = [run()];
  for (const id of ['k1', 'k2']) {
    cards.push(card(id, { runState: 'idle', reviewParked: true }));
    answers.push(run());
  }
  // The empty list does not use up the run, k1 does, and k2 stays although it is marked alike.
  expect(answers).toEqual([false, true, false]);
});
