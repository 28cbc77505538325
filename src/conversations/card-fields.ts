// The board cards that a message carries. A message outlives its card, so it keeps a snapshot.

export type CardPriority = 'none' | 'low' | 'med' | 'high' | 'urgent';

/**
 * A card as it was when a message took it. A delivered card has every field from `title` to `agentTitle`;
 * one that a task took later has only `title`, `content` and `executionId`.
 */
export interface CardSnapshot {
  title: string;
  /** The card's text, in HTML. */
  content: string;
  executionId?: string | null;
  priority?: CardPriority;
  workspaceName?: string;
  agentTitle?: string;
  /** board: the card's time in the trash ran out, and this is its husk, which keeps nothing that the user wrote. */
  purged?: true;
  /** board: the card's id, on a husk. */
  id?: string;
}

/** The snapshots of cards, by id; null for a card that was already gone. */
export type CardSnapshots = Record<string, CardSnapshot | null>;

/**
 * The cards of a message. Owners: turns and manager, as they take a delivery in. The board turns snapshots of purged
 * cards into husks.
 */
export interface CarriedCardFields {
  /** The card that is drawn in place of the text. */
  kbCard?: string;
  /** The snapshot of `kbCard`; stored chats may hold it as JSON text. */
  kbCardSnap?: CardSnapshot | string | null;
  /** manager: the cards that the message is about. */
  kbCardIds?: string[];
  /** The snapshots of these cards. outcome, too, adds each card the first time that a turn carries it. */
  kbCardSnaps?: CardSnapshots;
}
