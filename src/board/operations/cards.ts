// What the user does with whole cards. Nothing here saves or repaints.
import type { Clock } from '../../base/clock.ts';
import { newCard } from '../live/card.ts';
import { kbId, kbWriteBoard } from '../live/general.ts';
import { listOf, putOnTop } from '../live/order.ts';
import type { Board, BoardDocument, KanbanCard } from '../records.ts';
import { cardsByBoard, columnOrFirst, takeCardsOut } from './lists.ts';

/** Adds an empty card on top of the column, or of the first one where the board lacks it. */
export function addCard(
  document: BoardDocument,
  colId: string,
  clock: Clock,
): { board: Board; card: KanbanCard } | undefined {
  const board = kbWriteBoard(document);
  const column = board && columnOrFirst(board, colId);
  if (!board || column === undefined) return undefined;
  const card = newCard(document, clock);
  board.cards[card.id] = card;
  putOnTop(board, column, card);
  return { board, card };
}

/** Copies a card, idle, without an answer or a question. The copy is on the board, but in no column yet. */
export function addCleanCopy(document: BoardDocument, board: Board, card: KanbanCard, clock: Clock): KanbanCard {
  const now = clock.now();
  const copy: KanbanCard = {
    ...structuredClone(card),
    id: kbId(document, clock),
    createdAt: now,
    updatedAt: now,
    runState: 'idle',
    runReqId: null,
    nudgeCount: 0,
    verifyCount: 0,
    doneAnswer: null,
  };
  delete copy.aparcadaEn;
  delete copy.paraRevisarAqui;
  // The reason for its review is the question.
  if (copy.waitingForUser) delete copy.revisarMotivo;
  delete copy.waitingForUser;
  board.cards[copy.id] = copy;
  return copy;
}

/** Duplicates cards. Each copy stands right after its card. */
export function duplicateCards(document: BoardDocument, ids: readonly string[], clock: Clock): void {
  for (const [board, cards] of cardsByBoard(document.boards, ids)) {
    const copies = new Map(cards.map((card) => [card.id, addCleanCopy(document, board, card, clock)]));
    for (const [colId, list] of Object.entries(board.cardOrder)) {
      if (!list.some((id) => copies.has(id))) continue;
      board.cardOrder[colId] = list.flatMap((id) => {
        const copy = copies.get(id);
        copies.delete(id);
        return copy ? [id, copy.id] : [id];
      });
    }
    for (const copy of copies.values()) listOf(board, columnOrFirst(board, copy.column) ?? '').push(copy.id);
  }
}

/**
 * Moves cards to another board: to the end of the column of the same name, or of the board's first. A card whose id the
 * board has already stays where it is. False without such a board.
 */
export function moveCardsToBoard(
  document: BoardDocument,
  ids: readonly string[],
  boardId: string,
  clock: Clock,
): boolean {
  const target = document.boards.find(({ id }) => id === boardId);
  if (!target) return false;
  const others = document.boards.filter((board) => board !== target);
  const moving = ids.filter((id) => !Object.hasOwn(target.cards, id));
  for (const [source, cards] of cardsByBoard(others, moving)) {
    const stood = takeCardsOut(source, new Set(cards.map(({ id }) => id)));
    for (const card of cards) {
      const column = columnOrFirst(target, stood.get(card.id) ?? card.column) ?? '';
      delete source.cards[card.id];
      Object.assign(card, { column, updatedAt: clock.now() });
      listOf(target, column).push(card.id);
    }
    // A damaged file may name one "__proto__", which an assignment would not add.
    target.cards = { ...target.cards, ...Object.fromEntries(cards.map((card) => [card.id, card])) };
  }
  return true;
}

/** Removes cards, and answers them, by their ids. */
export function removeCards({ boards }: BoardDocument, ids: readonly string[]): Record<string, KanbanCard> {
  const removed: [string, KanbanCard][] = [];
  for (const [board, cards] of cardsByBoard(boards, ids)) {
    takeCardsOut(board, new Set(cards.map(({ id }) => id)));
    for (const card of cards) {
      delete board.cards[card.id];
      removed.push([card.id, card]);
    }
  }
  return Object.fromEntries(removed);
}
