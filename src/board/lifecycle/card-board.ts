import type { CardBoard } from '../card-board.ts';
import { kbColEnProceso } from '../live/columns.ts';
import { allCards, kbCardAnywhere, kbRealBoardOf } from '../live/general.ts';
import { listOf, putOnTop } from '../live/order.ts';
import { kbAParaRevisar, kbAparcada, kbATrabajando, kbEnHechos } from '../live/parking.ts';
import type { LifecyclePorts } from './ports.ts';

/** What needs a window. */
type Shown = Pick<CardBoard, 'kbText' | 'kbSnapOf' | 'parseKbTaskText' | 'refreshKbAgentPills'>;

/** The live board for turns and their outcome. It looks at `live` each time. */
export function createCardBoard(ports: LifecyclePorts, shown: Shown): CardBoard {
  const { live, clock, save, repaint } = ports;
  return {
    ...shown,
    isLoaded: () => live.KB.boards.some(({ cols }) => cols.length > 0),
    cards: () => allCards(live.KB),
    kbAparcadaId(cardId) {
      const board = kbRealBoardOf(live.KB, cardId);
      const card = kbCardAnywhere(live.KB, cardId);
      return board !== undefined && card !== undefined && kbAparcada(board, card);
    },
    kbEnHechos(card) {
      const board = kbRealBoardOf(live.KB, card.id);
      return !board || kbEnHechos(board, card);
    },
    kbColEnProceso(card) {
      const board = kbRealBoardOf(live.KB, card.id);
      return board && kbColEnProceso(board)?.id;
    },
    kbATrabajando: (card) => kbATrabajando(live.KB, card, clock),
    kbAParaRevisar: (card, reason) => kbAParaRevisar(live.KB, card, reason, clock),
    kbCompleta(card, { answer, line, receipt }) {
      const board = kbRealBoardOf(live.KB, card.id);
      if (!board) return;
      putOnTop(board, 'done', card);
      listOf(board, 'done');
      const doneAnswer = answer && { ...answer, ...(line && { rkPend: line }) };
      Object.assign(card, { runState: 'done', updatedAt: clock.now(), doneAnswer, completionReceipt: receipt });
    },
    kbAdoptaLoQueSeTrabaja() {},
    save,
    repaint,
  };
}
