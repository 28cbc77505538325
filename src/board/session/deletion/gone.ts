// Nobody carries out a deleted card: whoever has its task hears of it, but not of a deletion that the disk may still refuse.
import { attempt } from '../../../base/answer.ts';
import { cardIds, isPurged, isTombstoned } from '../../document.ts';
import type { KanbanCard } from '../../records.ts';
import type { SessionCore } from '../ports.ts';
import type { Removed } from '../state.ts';

export function createGoneCards({ cardsGone, live }: SessionCore) {
  /** Deleted here, and not known to be so on the disk. */
  const waiting = new Map<string, KanbanCard>();

  /** Once the change of the board is over, of which this is a part. */
  function tellOfGone(cards: readonly KanbanCard[]): void {
    if (cards.length > 0) void Promise.resolve().then(() => attempt(() => cardsGone(cards)));
  }

  return {
    tellOfGone,

    awaitDeletion({ tarjetas = {}, tableros = {} }: Removed): void {
      const cards = [tarjetas, ...Object.values(tableros).map((board) => board.cards)].flatMap(
        Object.values<KanbanCard>,
      );
      for (const card of cards) waiting.set(card.id, card);
    },

    settleDeletions(readDisk: () => unknown): void {
      if (waiting.size === 0) return;
      const onDisk = readDisk();
      for (const id of cardIds(live.KB)) waiting.delete(id);
      const gone = [...waiting.values()].filter(({ id }) => isTombstoned(onDisk, id) || isPurged(onDisk, id));
      for (const { id } of gone) waiting.delete(id);
      tellOfGone(gone);
    },
  };
}
