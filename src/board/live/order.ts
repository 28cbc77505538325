// The lists of `cardOrder`, which alone decide where a card stands.
import type { Board, KanbanCard } from '../records.ts';

/** The card ids of a column, as a list that may be changed. */
export function listOf(board: Board, colId: string): string[] {
  const list = Object.hasOwn(board.cardOrder, colId) ? board.cardOrder[colId] : undefined;
  if (Array.isArray(list)) return list;
  const made: string[] = [];
  board.cardOrder[colId] = made;
  return made;
}

/** The first column that lists the card. */
export function columnOfCard(board: Board, cardId: string): string | undefined {
  return Object.keys(board.cardOrder).find((colId) => board.cardOrder[colId]?.includes(cardId));
}

export function takeOut(board: Board, cardId: string): void {
  for (const list of Object.values(board.cardOrder)) {
    for (let at = list.indexOf(cardId); at >= 0; at = list.indexOf(cardId)) list.splice(at, 1);
  }
}

/** Moves the card, which stands nowhere else afterwards. */
export function putOnTop(board: Board, colId: string, card: KanbanCard): void {
  takeOut(board, card.id);
  listOf(board, colId).unshift(card.id);
  card.column = colId;
}
