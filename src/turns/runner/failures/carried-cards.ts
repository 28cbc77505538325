import type { CardBoard } from '../../../board/card-board.ts';
import type { ChatTurn } from '../../../outcome/turn.ts';

/**
 * Only the user's ▶ runs the work of the turn's cards again, and each says why it stands. One for which that was pressed
 * while the turn came to its end belongs to the next turn.
 */
export function keepCardsFromRestarting(board: CardBoard, { host }: ChatTurn, revisarMotivo: string): void {
  const carried = board.cards().filter((card) => {
    const frozen = host.panel._turnTaskCards?.get(card.id);
    const isSameRun = frozen && frozen.executionId === (card.executionId || null);
    return isSameRun && card.runState === 'running' && host.isAgentOf(card);
  });
  for (const card of carried) Object.assign(card, { noAutoRecover: true, revisarMotivo });
  if (carried.length > 0) board.save();
}
