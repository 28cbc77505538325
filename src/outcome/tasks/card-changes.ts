import type { Clock } from '../../base/clock.ts';
import type { CardBoard } from '../../board/card-board.ts';
import type { KanbanCard } from '../../board/records.ts';
import { cardFinder } from './cards.ts';

export type CardChanges = ReturnType<typeof createCardChanges>;

/** What one step does to cards that stood still. They are saved together, if there are any. */
export function createCardChanges(board: CardBoard, clock: Clock) {
  const cardOf = cardFinder(board);
  let hasChanged = false;

  function setAutoRecover(card: KanbanCard, noAutoRecover: boolean | undefined): void {
    Object.assign(card, { noAutoRecover: Boolean(noAutoRecover), updatedAt: clock.now() });
    hasChanged = true;
  }

  return {
    cardOf,
    isParked: (cardId: string) => board.kbAparcadaId(cardId),
    endWait(card: KanbanCard): void {
      setAutoRecover(card, card.waitingForUser?.priorNoAutoRecover);
      delete card.waitingForUser;
    },
    setAutoRecover,
    isDone: (card: KanbanCard) => board.kbEnHechos(card),
    /** Sets a card to work again where it had stopped, unless the user has closed it meanwhile. */
    goOn(card: KanbanCard): void {
      if (board.kbEnHechos(card)) return;
      if (board.kbAparcadaId(card.id)) {
        board.kbATrabajando(card);
        // What it asked is neither a reason nor an answer any more.
        delete card.revisarMotivo;
        if (!card.doneAnswer?.aparcada) delete card.doneAnswer;
      }
      card.runState = 'running';
    },
    save(): void {
      if (hasChanged) board.save();
    },
  };
}
