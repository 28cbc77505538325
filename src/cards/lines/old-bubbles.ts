// Earlier versions told of a parked card in a bubble of its own, which is no longer shown. Its card gets the line under
// its own reply instead.
import { allCards } from '../../board/live/general.ts';
import { kbEnRevision } from '../../board/live/parking.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ReviewLines } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import { holdsLine, type Places } from './places.ts';

export function createRetying(
  { board, live }: CardPorts,
  { placesIn }: Places,
): ReviewLines['religaLineasDelVigilante'] {
  /** Ties a card to the line under its own reply, in place of the old bubble's. True when the card changed. */
  function retie(card: KanbanCard, bubble: string, line: string | undefined): boolean {
    const answer = card.doneAnswer;
    if (!answer || (!line && !kbEnRevision(live.KB, card))) return false;
    for (const field of ['rk', 'rkPend'] as const) {
      if (answer[field] !== bubble) continue;
      if (line) answer[field] = line;
      else delete answer[field];
    }
    if (!line) Object.assign(card, { lineaRevisarPendiente: true, _lineaNoBloquea: true });
    return true;
  }

  return function religaLineasDelVigilante(history) {
    const { lineBefore } = placesIn(history);
    const changed = history.flatMap(({ _lineaRevisar, appRk }, at) => {
      if (!_lineaRevisar || !appRk) return [];
      const cards = allCards(live.KB).filter((card) => holdsLine(card, appRk));
      return cards.filter((card) => retie(card, appRk, lineBefore(at, card)));
    });
    if (changed.length > 0) board.save();
    return changed.length > 0;
  };
}
