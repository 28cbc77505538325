import { listOf } from '../live/order.ts';
import type { Board, KanbanCard } from '../records.ts';

/** The cards by the board that holds them, in the order of the ids. It takes one pass, however many they are. */
export function cardsByBoard(boards: readonly Board[], ids: Iterable<string>): Map<Board, KanbanCard[]> {
  const found = new Map<Board, KanbanCard[]>();
  for (const id of ids) {
    const board = boards.find(({ cards }) => Object.hasOwn(cards, id));
    const card = board?.cards[id];
    if (!board || !card) continue;
    const cards = found.get(board);
    if (cards) cards.push(card);
    else found.set(board, [card]);
  }
  return found;
}

/** Takes cards out of their columns, and answers in which column each of them stood. */
export function takeCardsOut(board: Board, ids: ReadonlySet<string>): Map<string, string> {
  const stood = new Map<string, string>();
  for (const [colId, list] of Object.entries(board.cardOrder)) {
    const rest = list.filter((id) => !ids.has(id));
    if (rest.length === list.length) continue;
    for (const id of list) if (ids.has(id) && !stood.has(id)) stood.set(id, colId);
    board.cardOrder[colId] = rest;
  }
  return stood;
}

export const hasColumn = ({ cols }: Board, colId: string | undefined) => cols.some(({ id }) => id === colId);

/** The column itself, or the first one when the board has none of that id. */
export const columnOrFirst = (board: Board, colId: string | undefined): string | undefined =>
  hasColumn(board, colId) ? colId : board.cols[0]?.id;

/**
 * Puts cards before the first of `following` that the column holds, else at its end. So what the screen does not show
 * yet keeps its place.
 */
export function putBefore(board: Board, colId: string, ids: readonly string[], following: readonly string[]): void {
  const list = listOf(board, colId);
  const listed = new Set(list);
  const next = following.find((id) => listed.has(id));
  list.splice(next === undefined ? list.length : list.indexOf(next), 0, ...ids);
}

/** The cards as the board shows them, column by column. */
export const inBoardOrder = ({ cols, cardOrder }: Board, ids: ReadonlySet<string>): string[] =>
  cols.flatMap(({ id }) => (cardOrder[id] ?? []).filter((cardId) => ids.has(cardId)));
