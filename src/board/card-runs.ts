import type { CardPhase, KanbanCard } from './records.ts';

/** Cards at work, as the board starts, stops and shows them. Owner: cards. */
export interface CardRuns {
  /** Play. `unpark`: it also takes back cards that wait for their review. */
  kbRunCards(cards: readonly KanbanCard[], options?: { unpark?: boolean }): void;
  /** `forzarCorte`: its turn ends now. `tambien`: the ids of all cards that the same gesture stops. */
  kbStopCard(card: KanbanCard, options?: { forzarCorte?: boolean; tambien?: readonly string[] }): void;
  /** They were deleted, here or by another writer: nobody carries them out any more. The document lacks them already. */
  kbCardsGone(cards: readonly KanbanCard[]): void;
  /** A live turn works on it. False for a parked card. */
  kbCardWorking(card: KanbanCard): boolean;
  kbCardFase(card: KanbanCard): CardPhase;
  /** Looks up only once who works on which card. `pass` must not wait. */
  inOnePass<T>(pass: () => T): T;
}
