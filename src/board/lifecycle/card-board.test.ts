/*
 * Runs the card board against live board data: once with a duplicated card id, once inside a real
 * page session with undo. Completing or closing a card changes only the live data, so the second
 * test saves by itself before it undoes.
 */
import { expect, test } from 'vitest';
import { boardFolder } from '../../../test/board-session.ts';
import { openCardBoard } from '../../../test/card-board.ts';
import { card } from '../../../test/tasks.ts';
import { createCardBoard } from './card-board.ts';
import type { LifecyclePorts } from './ports.ts';

test('of a card that two boards hold, turns see and move the first', () => {
  const { board, ports, order } = openCardBoard([card('k1')]);
  const { boards } = ports.live.KB;
  // The deep clone gives the second board its own k1 object. `cards()` compares by identity and so
  // drops it.
  boards.push(...structuredClone(boards));
  const [one, ...others] = board.cards();
  if (one) board.kbCompleta(one, { answer: { text: 'Hecho' }, receipt: { cardId: 'k1' } });
  expect([order.done, boards[0]?.cards.k1, boards[1]?.cardOrder.done, others]).toEqual([['k1'], one, [], []]);
  expect(one).toMatchObject({ runState: 'done', column: 'done', doneAnswer: { text: 'Hecho' } });
});

test('Ctrl+Z puts a card back that was closed for its user', async () => {
  const { clock, openPage } = boardFolder();
  const { add, cardCalled, session } = openPage();
  add(['Pinta']);
  await clock.advance(5000);
  // Closing reads only these three ports; the missing ones are merely passed on when the board is
  // created.
  const ports = { live: session.live, clock, save: session.saveKanban } as unknown as LifecyclePorts;
  const board = createCardBoard(ports, {} as Parameters<typeof createCardBoard>[1]);
  board.kbCierra(cardCalled('Pinta'));
  board.save();
  await clock.advance(5000);
  expect(board.kbEnHechos(cardCalled('Pinta'))).toBe(true);
  expect([session.kbUndoLast(), cardCalled('Pinta').column]).toEqual([true, 'waiting']);
});
