/*
 * Collects the cards named by the chat's latest task and by the other tasks of its turn, drops
 * those that no longer belong to it, and marks the rest as running. The board is saved and
 * repainted once for all of them, after the last change.
 */
import type { Clock } from '../../../base/clock.ts';
import type { CardBoard } from '../../../board/card-board.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { _esAviso } from '../../../conversations/message-kinds.ts';
import { cardFinder } from '../../../outcome/tasks/cards.ts';
import { isOfAnotherRun } from '../../../outcome/tasks/holds.ts';
import type { Parts } from '../parts.ts';

/** Sets the cards of a task that is about to resume to work again, so that nobody takes them for abandoned. */
export function createCardRevival(
  { board, clock }: { board: CardBoard; clock: Clock },
  { tasks }: Pick<Parts, 'tasks'>,
) {
  return function kbReviveCardsOnResume(host: ChatHost): void {
    const history = host.history();
    const last = history.findLast((message) => message.role === 'user' && !_esAviso(message) && !message._shared);
    // The set merges the latest task with the same message from the turn's list.
    const left = new Set([...(last ? [last] : []), ...tasks.taskUsersForTurn(history)]);
    const cardOf = cardFinder(board);
    const revived = new Set(
      [...left].flatMap((task) =>
        tasks
          .taskCardIds([task])
          .flatMap((id) => cardOf(id) ?? [])
          .filter((card) => !isOfAnotherRun(task, card)),
      ),
    );
    // Deleting from a Set during its own loop is allowed, and leaves exactly the changed cards in
    // it.
    for (const card of revived) {
      const isLeft = card.runState === 'idle' && host.isAgentOf(card);
      if (!isLeft || card.paradaPorTi || board.kbEnHechos(card)) revived.delete(card);
      else Object.assign(card, { runState: 'running', runReqId: null, noAutoRecover: false, updatedAt: clock.now() });
    }
    // With nothing revived the board stays untouched, without a needless save or repaint.
    if (revived.size === 0) return;
    board.save();
    board.repaint();
  };
}
