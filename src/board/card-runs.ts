import type { CardPhase, KanbanCard } from './records.ts';

/** Cards at work, as the board starts, stops and shows them. Owner: cards. */
export interface CardRuns {
  /** Starts cards. `unpark`: also those that wait for their review. */
  kbRunCards(cards: readonly KanbanCard[], options?: { unpark?: boolean }): void;
  /** Stops a card. `forzarCorte`: its turn ends now. `tambien`: the ids of all cards that the same gesture stops. */
  kbStopCard(card: KanbanCard, options?: { forzarCorte?: boolean; tambien?: readonly string[] }): void;
  /** Ends the work on cards that were deleted, here or by another writer. The document lacks them already. */
  kbCardsGone(cards: readonly KanbanCard[]): void;
  /** Whether a live turn works on the card. False for a parked one. */
  kbCardWorking(card: KanbanCard): boolean;
  kbCardFase(card: KanbanCard): CardPhase;
  /** Runs `pass`, for which it looks up only once who works on which card. `pass` must not wait. */
  inOnePass<T>(pass: () => T): T;
}
