// The lists of `cardOrder`, which alone decide where a card stands.
import type { Board, KanbanCard } from '../records.ts';

function listed(board: Board, colId: string): string[] | undefined {
  const list = Object.hasOwn(board.cardOrder, colId) ? board.cardOrder[colId] : undefined;
  return Array.isArray(list) ? list : undefined;
}

/** The card ids of a column, as a list that may be changed. */
export function listOf(board: Board, colId: string): string[] {
  const list = listed(board, colId);
  if (list) return list;
  const value: string[] = [];
  // A column of a damaged file may be called "__proto__", which an assignment would not make a key.
  Object.defineProperty(board.cardOrder, colId, { value, configurable: true, enumerable: true, writable: true });
  return value;
}

/** Whether the column lists the card. Undefined for a column without a list. */
export const isListed = (board: Board, colId: string, cardId: string): boolean | undefined =>
  listed(board, colId)?.includes(cardId);

/** The columns that list the card. In a normalized board that is exactly one. */
export function columnsOfCard(board: Board, cardId: string): string[] {
  return Object.keys(board.cardOrder).filter((colId) => isListed(board, colId, cardId));
}

export function takeOut(board: Board, cardId: string): void {
  for (const list of Object.values(board.cardOrder)) {
    for (let at = list.indexOf(cardId); at >= 0; at = list.indexOf(cardId, at)) list.splice(at, 1);
  }
}

/** Moves the card to the top of a column. It stands nowhere else afterwards. */
export function putOnTop(board: Board, colId: string, card: KanbanCard): void {
  takeOut(board, card.id);
  listOf(board, colId).unshift(card.id);
  card.column = colId;
}
