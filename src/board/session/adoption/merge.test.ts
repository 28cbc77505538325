/*
 * Runs three-way merges on boards written as short texts, so that a case fits on one row. Each row
 * gives the version last agreed on, ours and theirs; `read` turns them into documents,
 * `mergeBoards` joins them, and `write` turns the result back into text. The two notations must
 * stay in step, since the expected value is compared as text.
 */
import { expect, test } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { emptyBoard, kbNormalize } from '../../live/normalize.ts';
import { listOf } from '../../live/order.ts';
import type { BoardDocument } from '../../records.ts';
import { mergeBoards } from './merge.ts';

const clock = manualClock();

/**
 * Cards by their columns: "waiting a b=title; done c; -d" has two, one and a tombstone. A column of another board is
 * "b2/waiting", one that no board has from the start is made.
 */
function read(text: string): BoardDocument {
  const boards = new Map<string, ReturnType<typeof emptyBoard>>();
  const tombstones: Record<string, number> = {};
  // The leading "waiting" makes b1 first, even for a text that names b2 alone, so `activeId` has
  // its board.
  for (const part of ['waiting', ...text.split('; ')]) {
    const [place = '', ...cards] = part.split(' ');
    if (place.startsWith('-')) {
      tombstones[place.slice(1)] = 1;
      continue;
    }
    // Reversed, the column comes first and the board may lack: "b2/done" gives done and b2, "done"
    // gives done and b1.
    const [col = '', id = 'b1'] = place.split('/').reverse();
    const board = boards.get(id) ?? { ...emptyBoard(clock, 1), id };
    boards.set(id, board);
    // An own key is asked for because `__proto__` would be found on any plain object, and its
    // column would not be made.
    if (!Object.hasOwn(board.cardOrder, col)) board.cols.push({ id: col, title: col, color: '#fff' });
    for (const card of cards) {
      const [cardId = '', title = cardId] = card.split('=');
      listOf(board, col).push(cardId);
      board.cards[cardId] = { id: cardId, title, runState: 'idle' } as never;
    }
  }
  return kbNormalize({ boards: [...boards.values()], tombstones, activeId: 'b1' }, clock);
}

/**
 * The reverse of `read`. Empty fixed columns are left out, but an empty column of another name is
 * written, so a row shows whether it survived.
 */
function write({ boards, tombstones }: BoardDocument): string {
  const parts = boards.flatMap(({ id, cardOrder, cards }) =>
    Object.entries(cardOrder).flatMap(([col, list]) => {
      const isFixed = ['waiting', 'progress', 'review', 'done'].includes(col);
      if (list.length === 0 && isFixed) return [];
      const names = list.map((card) => (cards[card]?.title === card ? card : `${card}=${cards[card]?.title}`));
      return [[id === 'b1' ? col : `${id}/${col}`, ...names].join(' ')];
    }),
  );
  return [...parts, ...Object.keys(tombstones ?? {}).map((id) => `-${id}`)].join('; ');
}

function merge(was: string, ours: string, theirs: string) {
  // Made anew for each merge, as `clashed` is set and not taken back. Without `known`, the three
  // versions alone decide.
  const judge = { rules: 'theirs' as const, clashed: false };
  const sides = { was: read(was), ours: read(ours), theirs: read(theirs), purged: new Set<string>() };
  const merged = write(mergeBoards(judge, sides));
  // The mark tells a clash from a plain win of theirs: a card moved from waiting to progress by us
  // and to done by them gives "done a !".
  return judge.clashed ? `${merged} !` : merged;
}

// Place and title are judged apart: when we move `a` to done and they name it "new", each side
// differs from `was` in one part, so "done a=new" comes out unmarked. A card that theirs lacks
// stays unless a tombstone such as "-a" goes with it.
test.each([
  ['a card that only we made', 'waiting a', 'waiting b a', 'waiting a', 'waiting b a'],
  ['a card that only they made', 'waiting a', 'waiting a', 'waiting c a', 'waiting c a'],
  ['new cards of both', 'waiting a', 'waiting b a', 'waiting c a', 'waiting b c a'],
  ['a title of ours', 'waiting a b', 'waiting a=new b', 'waiting a b=other', 'waiting a=new b=other'],
  ['two titles for one card', 'waiting a', 'waiting a=ours', 'waiting a=theirs', 'waiting a=theirs !'],
  ['the same title from both', 'waiting a', 'waiting a=new', 'waiting a=new', 'waiting a=new'],
  ['a move of ours and their title', 'waiting a b', 'waiting b; done a', 'waiting a=new b', 'waiting b; done a=new'],
  ['two moves', 'waiting a', 'progress a', 'done a', 'done a !'],
  ['a new order', 'waiting a b c', 'waiting c a b', 'waiting a b=x c d', 'waiting c d a b=x'],
  ['our deletion against their edit', 'waiting a b', 'waiting b; -a', 'waiting a=new b', 'waiting b; -a'],
  ['their deletion against our edit', 'waiting a b', 'waiting a=new b', 'waiting b; -a', 'waiting b; -a'],
  ['a card that merely lacks', 'waiting a b', 'waiting a b', 'waiting b', 'waiting a b'],
  ['a move to another board', 'waiting a; b2/done x', 'b2/done a x', 'waiting a=new; b2/done x', 'b2/done a=new x'],
  ['a column removed', 'waiting a; extra', 'waiting a', 'waiting a b; extra', 'waiting a b'],
  ['a column removed, and filled', 'waiting a; extra', 'waiting a', 'waiting a; extra b', 'waiting a; extra b'],
  ['a column of a damaged file', 'waiting a', 'waiting a; __proto__ b', 'waiting a', 'waiting a; __proto__ b'],
  ['a board removed', 'waiting a; b2/done x', 'waiting a; -x', 'waiting a b; b2/done x', 'waiting a b; -x'],
  ['a board removed, and filled', 'waiting; b2/done x', 'waiting; -x', 'b2/done x y', 'b2/done y; -x'],
])('%s', (_what, was, ours, theirs, expected) => {
  expect(merge(was, ours, theirs)).toBe(expected);
});
