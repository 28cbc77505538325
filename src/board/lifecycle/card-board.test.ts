import { expect, test } from 'vitest';
import { openCardBoard } from '../../../test/card-board.ts';
import { card } from '../../../test/tasks.ts';

test('of a card that two boards hold, turns see and move the first', () => {
  const { board, ports, order } = openCardBoard([card('k1')]);
  const { boards } = ports.live.KB;
  boards.push(...structuredClone(boards));
  const [one, ...others] = board.cards();
  if (one) board.kbCompleta(one, { answer: { text: 'Hecho' }, receipt: { cardId: 'k1' } });
  expect([order.done, boards[0]?.cards.k1, boards[1]?.cardOrder.done, others]).toEqual([['k1'], one, [], []]);
  expect(one).toMatchObject({ runState: 'done', column: 'done', doneAnswer: { text: 'Hecho' } });
});
