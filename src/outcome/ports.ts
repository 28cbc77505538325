import type { CompletionReceipt, KanbanCard } from '../board/records.ts';

/** A card that a verified reply has completed. */
export interface CompletedCard {
  cardId: string;
  /** The deliverable that the card will show; empty removes an earlier answer. */
  answer: string;
  receipt: CompletionReceipt;
}

/** What tasks and their completion need of the live board. */
export interface BoardPort {
  /** False while there is no board: a card that is missing then is not known to be gone. */
  isLoaded(): boolean;
  /** The live card of any board, never a copy: a turn knows its cards by identity. */
  findCard(cardId: string): KanbanCard | null;
  /** Whether the card waits for review; not while a turn is trying to take it back. */
  isParked(cardId: string): boolean;
  /** Parks a card that is in progress and answers whether it did. Neither saves nor paints, and leaves `runState`. */
  parkForReview(card: KanbanCard, reason: string): boolean;
  /**
   * Moves each card to the top of its done column, in order, with `rk` as its answer's pending line;
   * adds what it did to `actions`; saves and paints.
   */
  applyDone(cards: CompletedCard[], rk: string | null, actions: string[]): void;
  /** Calls within one tick make one write. */
  save(): void;
  render(): void;
}
