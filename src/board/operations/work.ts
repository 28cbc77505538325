import { kbAparcada } from '../live/parking.ts';
import type { BoardDocument, KanbanCard } from '../records.ts';
import { cardsByBoard } from './lists.ts';

/**
 * Which of these cards can start, and which can be stopped. One that the user stopped can start, also while its turn
 * still ends; one in "Para revisar" starts by its own ▶ alone.
 */
export function sortByWork(
  document: BoardDocument,
  ids: readonly string[],
  isWorking: (card: KanbanCard) => boolean,
): { ready: KanbanCard[]; busy: KanbanCard[] } {
  const [ready, busy]: [KanbanCard[], KanbanCard[]] = [[], []];
  for (const [board, cards] of cardsByBoard(document.boards, ids)) {
    for (const card of cards) {
      if (!card.paradaPorTi && (card.runState === 'running' || isWorking(card))) busy.push(card);
      else if (!kbAparcada(board, card)) ready.push(card);
    }
  }
  return { ready, busy };
}
