import type { CardBoard } from '../../../board/card-board.ts';
import type { ChatTurn } from '../../../outcome/turn.ts';

/** Only the user's ▶ runs the work of the turn's cards again. */
export function keepCardsFromRestarting(board: CardBoard, { host, chatKey }: ChatTurn): void {
  const carried = board
    .cards()
    .filter(
      ({ id, runState, agentConvId }) =>
        host.panel._turnTaskCards?.has(id) && runState === 'running' && agentConvId === chatKey,
    );
  for (const card of carried) card.noAutoRecover = true;
  if (carried.length > 0) board.save();
}
