// Cards that go back to work because their own agent has them again.
import type { Clock } from '../../base/clock.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { kbColEnProceso } from '../live/columns.ts';
import { kbRealBoardOf } from '../live/general.ts';
import { listOf, takeOut } from '../live/order.ts';
import { kbATrabajando, kbDesaparca, kbEnHechos } from '../live/parking.ts';
import type { Board, BoardDocument, KanbanCard } from '../records.ts';

/** The card, if this chat may take it up by itself: it is neither done nor stopped by the user. */
export function openCardOf(document: BoardDocument, host: ChatHost, cardId: string): KanbanCard | undefined {
  const board = kbRealBoardOf(document, cardId);
  const card = board?.cards[cardId];
  if (!board || !card || !kbColEnProceso(board) || kbEnHechos(board, card)) return undefined;
  return card.paradaPorTi || !host.isAgentOf(card) ? undefined : card;
}

/** Sets a card to work, wherever it rests. False when that changed nothing. */
export function takeBack(document: BoardDocument, card: KanbanCard, clock: Clock): boolean {
  kbDesaparca(card, 'progress');
  return kbATrabajando(document, card, clock);
}

/** Sets a card to work at its user's word. What had it rest says nothing of what follows. */
export function takeUp(document: BoardDocument, card: KanbanCard, clock: Clock): void {
  takeBack(document, card, clock);
  Object.assign(card, { noAutoRecover: false, updatedAt: clock.now() });
  delete card.revisarMotivo;
}

/** The orders of a board's columns, from before the first of its cards moved. */
export type BoardPhoto = readonly (readonly [colId: string, cardIds: readonly string[]])[];

export const photoOf = ({ cardOrder }: Board): BoardPhoto =>
  Object.entries(cardOrder).map(([colId, cardIds]) => [colId, [...cardIds]]);

/**
 * Answers how a card that is about to move gets back to where it is now, above those that stood below it. No other card
 * moves.
 */
export function wayBack(board: Board, card: KanbanCard, photo: BoardPhoto): () => void {
  const before = { ...card };
  return () => {
    takeOut(board, card.id);
    for (const [colId, cardIds] of photo) {
      if (!cardIds.includes(card.id)) continue;
      const list = listOf(board, colId);
      const below = cardIds.slice(cardIds.indexOf(card.id) + 1).find((cardId) => list.includes(cardId));
      list.splice(below ? list.indexOf(below) : list.length, 0, card.id);
    }
    // Its fields get their old places too: the board's text is compared with what is on disk.
    for (const field of Object.keys(card)) Reflect.deleteProperty(card, field);
    Object.assign(card, before);
  };
}
