import type { CardBoard } from '../../../board/card-board.ts';
import type { ChatTurn } from '../../../outcome/turn.ts';

/** Only the user's ▶ runs the work of the turn's cards again. */
export function keepCardsFromRestarting(board: CardBoard, { host }: ChatTurn): void {
  const isCarried = (id: string) => host.cardGroup !== undefined || host.panel._turnTaskCards?.has(id);
  const carried = board
    .cards()
    .filter((card) => card.runState === 'running' && isCarried(card.id) && host.isAgentOf(card));
  for (const card of carried) card.noAutoRecover = true;
  if (carried.length > 0) board.save();
}
