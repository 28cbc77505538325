// The boards of a document, and the General board, which joins them column by column.

import type { Clock } from '../../base/clock.ts';
import { randomBase36 } from '../../base/ids.ts';
import type { Board, BoardColumn, BoardDocument, KanbanCard } from '../records.ts';

/** `activeId` while the General board is shown. */
export const KB_ALL_ID = '__all__';

export const kbAllName = () => 'General';

export const kbIsAll = ({ activeId }: BoardDocument) => activeId === KB_ALL_ID;

/**
 * The General board. Its columns and cards are the very ones of the real boards. It holds for as long as nothing moves.
 */
export function kbAllBoard({ boards }: BoardDocument): Board {
  const cols: BoardColumn[] = [];
  const order = new Map<string, string[]>();
  const cards: [string, KanbanCard][] = [];
  for (const board of boards) {
    for (const column of board.cols) {
      const list = order.get(column.id) ?? [];
      if (!order.has(column.id)) cols.push(column);
      order.set(column.id, list);
      for (const cardId of board.cardOrder[column.id] ?? []) {
        const card = board.cards[cardId];
        if (!card) continue;
        cards.push([cardId, card]);
        list.push(cardId);
      }
    }
  }
  const [cardOrder, byId] = [Object.fromEntries(order), Object.fromEntries(cards)];
  return { id: KB_ALL_ID, name: kbAllName(), virtual: true, cols, cardOrder, cards: byId };
}

/** The board that is chosen. */
export function kb(document: BoardDocument): Board {
  if (kbIsAll(document)) return kbAllBoard(document);
  const board = document.boards.find(({ id }) => id === document.activeId) ?? document.boards[0];
  return board ?? kbAllBoard(document);
}

export const kbRealBoardOf = ({ boards }: BoardDocument, cardId: string): Board | undefined =>
  boards.find(({ cards }) => Object.hasOwn(cards, cardId));

export const kbCardAnywhere = (document: BoardDocument, cardId: string): KanbanCard | undefined =>
  kbRealBoardOf(document, cardId)?.cards[cardId];

export const allCards = ({ boards }: BoardDocument): KanbanCard[] =>
  boards.flatMap(({ cards }) => Object.values(cards));

/** Where a card that is made now is born. */
export const kbWriteBoard = (document: BoardDocument): Board | undefined =>
  kbIsAll(document) ? document.boards[0] : kb(document);

/** Makes an id for a new card, which keeps it for life. The trash remembers it, too. */
export function kbId(document: BoardDocument, clock: Clock): string {
  const isTaken = (id: string) => kbRealBoardOf(document, id) || Object.hasOwn(document.tombstones ?? {}, id);
  const time = clock.now().toString(36);
  let id = `k${time}${randomBase36(4)}`;
  while (isTaken(id)) id = `k${time}${randomBase36(4)}`;
  return id;
}
