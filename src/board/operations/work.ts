import { kbAparcada, kbEnHechos } from '../live/parking.ts';
import type { BoardDocument, KanbanCard } from '../records.ts';
import { cardsByBoard } from './lists.ts';

/**
 * Which of these cards can start, which would be done once more, and which can be stopped. One that the user stopped can
 * start, also while its turn still ends; one in "Para revisar" starts by its own ▶ alone.
 */
export function sortByWork(
  document: BoardDocument,
  ids: readonly string[],
  isWorking: (card: KanbanCard) => boolean,
): Record<'ready' | 'done' | 'busy', KanbanCard[]> {
  const sorted: ReturnType<typeof sortByWork> = { ready: [], done: [], busy: [] };
  for (const [board, cards] of cardsByBoard(document.boards, ids)) {
    for (const card of cards) {
      if (!card.paradaPorTi && (card.runState === 'running' || isWorking(card))) sorted.busy.push(card);
      else if (!kbAparcada(board, card)) sorted[kbEnHechos(board, card) ? 'done' : 'ready'].push(card);
    }
  }
  return sorted;
}
