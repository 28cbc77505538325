// One turn is one process: whoever cuts it for a card cuts all that it works on.
import { DELETED_CARD, MOVED_CARD, STOPPED_CARD } from '../../chat/endings.ts';

export interface StopFacts {
  /** The card was dragged out of "En proceso". */
  isForced: boolean;
  /** The card is no longer on the board. */
  isGone: boolean;
  /** The turn also works on a card that goes on. */
  hasSibling: boolean;
  /** The chat has more to do, in this turn or after it. */
  hasMore: boolean;
}

export interface Cut {
  reason: string;
  /** Nothing automatic may start the chat again. */
  stopsChat: boolean;
  /** The user did not ask for all that it ends. */
  cutsOthers: boolean;
}

/** How the card's turn is cut. Null: it goes on without the card. */
export function decideCut({ isForced, isGone, hasSibling, hasMore }: StopFacts): Cut | null {
  if (isForced) return { reason: MOVED_CARD, stopsChat: false, cutsOthers: hasSibling };
  if (hasSibling) return null;
  // Of a deleted card nothing is left that could start again, and other agents may go on writing to the chat.
  if (isGone) return { reason: DELETED_CARD, stopsChat: false, cutsOthers: false };
  return { reason: STOPPED_CARD, stopsChat: !hasMore, cutsOthers: false };
}
