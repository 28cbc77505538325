import type { Clock } from '../../base/clock.ts';
import { kbColEnProceso } from '../live/columns.ts';
import { kb, kbIsAll } from '../live/general.ts';
import { kbDesaparca } from '../live/parking.ts';
import type { BoardDocument, KanbanCard } from '../records.ts';
import { cardsByBoard, hasColumn, putBefore, takeCardsOut } from './lists.ts';

/** Where cards are let go, as the screen shows it. */
export interface Drop {
  /** The cards, in board order. What was deleted since the drag began is passed over. */
  ids: readonly string[];
  colId: string;
  /** The cards of that column below the place. */
  following: readonly string[];
}

export interface Dropped {
  moved: string[];
  /** Cards that were at work and are no longer in "En proceso": whoever drops them stops them. */
  toStop: KanbanCard[];
  /** Some card's own board lacks the column, so the card stays where it is. */
  someStayed: boolean;
}

/**
 * Moves the cards from wherever they stand now. On the General board each one moves on its own board, whose other cards
 * keep their order.
 */
export function dropCards(
  document: BoardDocument,
  { ids, colId, following }: Drop,
  clock: Clock,
  isWorking: (card: KanbanCard) => boolean,
): Dropped {
  const groups = [...cardsByBoard(kbIsAll(document) ? document.boards : [kb(document)], ids)];
  const movable = groups.filter(([board]) => hasColumn(board, colId));
  // Asked before any order changes, so that the answer is never about a half-changed board.
  const atWork = new Set(
    movable.flatMap(([, cards]) => cards.filter((card) => card.runState === 'running' || isWorking(card))),
  );
  const now = clock.now();
  const toStop: KanbanCard[] = [];
  for (const [board, cards] of movable) {
    const stood = takeCardsOut(board, new Set(cards.map(({ id }) => id)));
    const own = cards.map(({ id }) => id);
    putBefore(board, colId, own, following);
    const keepsWorking = kbColEnProceso(board)?.id === colId;
    for (const card of cards) {
      if (stood.get(card.id) !== colId) kbDesaparca(card, colId);
      Object.assign(card, { column: colId, updatedAt: now });
      if (atWork.has(card) && !keepsWorking) toStop.push(card);
    }
  }
  const moved = movable.flatMap(([, cards]) => cards.map(({ id }) => id));
  return { moved, toStop, someStayed: movable.length < groups.length };
}
