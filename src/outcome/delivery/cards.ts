// Whether a card is still the one that a reply speaks of. It may have been edited, played again or taken by another turn.
import type { CardBoard } from '../../board/card-board.ts';
import type { CompletionReceipt } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { CardCompletion, TurnCompletion } from '../completion.ts';
import { cardFinder } from '../tasks/cards.ts';
import { isAsFrozen } from '../tasks/frozen-card.ts';

/** What a receipt says of the card. */
export const receiptOf = ({ card, scope, executionId, agentConvId, requestId }: CardCompletion): CompletionReceipt => ({
  cardId: card.id,
  ...(scope !== undefined && { scope }),
  executionId: executionId ?? null,
  agentConvId: agentConvId ?? null,
  requestId: requestId ?? null,
});

/** Whether the reply completes this card, which it calls done. */
export const isCompleted = ({ card, complete, alreadyComplete }: CardCompletion, { doneIds }: TurnCompletion) =>
  complete && !alreadyComplete && doneIds.includes(card.id);

/** Whether the turn may still say something of the card; for one that was complete, whether it still is. */
export function cardCheck(board: CardBoard, { panel }: ChatHost): (state: CardCompletion) => boolean {
  const cardOf = cardFinder(board);
  return function holds(state) {
    const { card, scope = '', executionId = null, agentConvId = null, requestId = null } = state;
    if (cardOf(card.id) !== card) return false;
    const frozen = { card, scope, executionId, agentConvId };
    if (!state.alreadyComplete) {
      return state.dispatchMatches && requestId === panel.reqId && isAsFrozen(card, { ...frozen, requestId });
    }
    const { receipt } = state;
    const isProven = receipt !== undefined && card.completionReceipt === receipt && card.runState === 'done';
    return isProven && isAsFrozen(card, { ...frozen, requestId: receipt.requestId ?? null });
  };
}
