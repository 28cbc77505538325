import type { CardBoard } from '../card-board.ts';
import { isPurged, isTombstoned } from '../document.ts';
import { kbColEnProceso, kbDoneCol } from '../live/columns.ts';
import { allCards, kbCardAnywhere, kbRealBoardOf } from '../live/general.ts';
import { putOnTop } from '../live/order.ts';
import { kbAParaRevisar, kbAparcada, kbDesaparca, kbEnHechos } from '../live/parking.ts';
import type { KanbanCard } from '../records.ts';
import { createAdoption } from './adoption.ts';
import type { LifecyclePorts } from './ports.ts';
import { takeBack } from './take-back.ts';

/** The members that need a window. */
type Shown = Pick<CardBoard, 'kbText' | 'kbLines' | 'kbSnapOf' | 'parseKbTaskText' | 'refreshKbAgentPills'>;

/** The live board for turns and their outcome. It looks at `live` each time. */
export function createCardBoard(ports: LifecyclePorts, shown: Shown): CardBoard {
  const { live, clock, save, repaint } = ports;
  /** Cards that count as not parked while an adoption tries out what the turn would take. */
  let triedOut: ReadonlySet<string> | null = null;

  function kbAparcadaId(cardId: string): boolean {
    const board = triedOut?.has(cardId) ? undefined : kbRealBoardOf(live.KB, cardId);
    const card = board?.cards[cardId];
    return board !== undefined && card !== undefined && kbAparcada(board, card);
  }

  /** False where the card's board has no place for it. */
  function putAmongDone(card: KanbanCard): boolean {
    const board = kbRealBoardOf(live.KB, card.id);
    const done = board && kbDoneCol(board);
    if (!done) return false;
    kbDesaparca(card, done.id);
    putOnTop(board, done.id, card);
    card.updatedAt = clock.now();
    return true;
  }

  function asIfAtWork<T>(cardIds: ReadonlySet<string>, look: () => T): T {
    triedOut = cardIds;
    try {
      return look();
    } finally {
      triedOut = null;
    }
  }

  return {
    ...shown,
    // The board of a page that found none is empty, and has no identity before its first save.
    isLoaded: () => Boolean(live.KB.docId) || allCards(live.KB).length > 0,
    cards() {
      const { KB } = live;
      // Two boards may hold a card of one id. Here it always means the first.
      return allCards(KB).filter((card) => kbCardAnywhere(KB, card.id) === card);
    },
    kbBorrada: (cardId) =>
      (isTombstoned(live.KB, cardId) || isPurged(live.KB, cardId)) && !kbRealBoardOf(live.KB, cardId),
    kbAparcadaId,
    kbEnHechos(card) {
      const board = kbRealBoardOf(live.KB, card.id);
      return !board || kbEnHechos(board, card);
    },
    kbColEnProceso(card) {
      const board = kbRealBoardOf(live.KB, card.id);
      return board && kbColEnProceso(board)?.id;
    },
    kbATrabajando: (card) => takeBack(live.KB, card, clock),
    kbAParaRevisar: (card, reason) => kbAParaRevisar(live.KB, card, reason, clock),
    kbCompleta(card, { answer, line, receipt }) {
      if (!putAmongDone(card)) return;
      Object.assign(card, {
        runState: 'done',
        completionReceipt: receipt,
        restCount: 0,
        nudgeAfter: 0,
        nudgeCount: 0,
      } satisfies Partial<KanbanCard>);
      delete card.claimedDone;
      // An answer of an earlier run says nothing of this one.
      if (answer) card.doneAnswer = line ? { ...answer, rkPend: line } : answer;
      else delete card.doneAnswer;
    },
    kbCierra: (card) => void putAmongDone(card),
    kbAdoptaLoQueSeTrabaja: createAdoption(ports, { isParked: kbAparcadaId, asIfAtWork }),
    save,
    repaint,
  };
}
