// The answers of done cards, whose lines in the chats count as reviewed once the cards are deleted.
import { kbDoneCol } from '../live/columns.ts';
import type { Board, BoardDocument, KanbanCard } from '../records.ts';
import { cardsByBoard } from './lists.ts';

const doneIn = (board: Board) => new Set(board.cardOrder[kbDoneCol(board)?.id ?? '']);

const linesOf = (cards: readonly KanbanCard[]) => cards.flatMap(({ doneAnswer }) => doneAnswer?.rk || []);

/** The lines of those among the cards that are done. */
export function doneLinesOf({ boards }: BoardDocument, ids: readonly string[]): Set<string> {
  const lines = [...cardsByBoard(boards, ids)].flatMap(([board, cards]) => {
    const done = doneIn(board);
    return linesOf(cards.filter(({ id }) => done.has(id)));
  });
  return new Set(lines);
}

/** The lines that some card shows which is not done. */
export function openLines({ boards }: BoardDocument): Set<string> {
  const lines = boards.flatMap((board) => {
    const done = doneIn(board);
    return linesOf(Object.values(board.cards).filter(({ id }) => !done.has(id)));
  });
  return new Set(lines);
}
