/*
 * Settles a chat whose open task asks only for cards that it no longer has to work on. The
 * returned check lets go of those cards, looks again at what the task still asks, and closes the
 * task with a note if nothing but notes is left. True tells the caller that no turn is needed;
 * false means that other work remains, though the cards may have been let go by then.
 */
import { attemptAsync } from '../../../base/answer.ts';
import { DELETED_CARD, GIVEN_CARD, STOPPED_CARD, stoppedBecause } from '../../../chat/endings.ts';
import { renew } from '../../../conversations/live/fresh.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { noRetries } from '../../../conversations/live/turn.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import { hasOpenTask } from '../chat-state.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createStoppedCards({ board, chats }: Pick<RunnerPorts, 'board' | 'chats'>, parts: Parts) {
  /** A reply that sends its task back is still being applied, and leaves the queue to the turn that does not come. */
  async function drain(host: ChatHost): Promise<void> {
    await attemptAsync(() => chats._convFinalizing.get(host.keys().turn ?? ''));
    await parts.queue.panelDrainOne(host);
  }

  function reasonOf(host: ChatHost): string {
    const history = host.history();
    // Takes the newest message that lists retired cards; empty lists are passed over. One deleted
    // card decides the reason, even if others were stopped.
    const lost = history.findLast(({ _retiredCardIds }) => _retiredCardIds?.length)?._retiredCardIds ?? [];
    if ([...parts.tasks.tarjetasDeLoCortado(history), ...lost].some(board.kbBorrada)) return DELETED_CARD;
    return board.cards().some((card) => card.paradaPorTi && host.isAgentOf(card)) ? STOPPED_CARD : GIVEN_CARD;
  }

  /** Whatever the chat was waiting for ends, and its next message may come. */
  function close(host: ChatHost): void {
    const plan = host.plan();
    if (PLAN_LARGO.enMarcha(plan)) host.setPlan(PLAN_LARGO.cierra(plan));
    host.setPendingContinuation(null);
    renew(host.panel, noRetries());
    parts.failures.cierraTurnoConNota(host, {}, stoppedBecause(reasonOf(host)));
    void drain(host);
  }

  return function soloQuedanParadas(host: ChatHost): boolean {
    const { isNote, pideSoloParadas, sueltaTarjetas, taskUsersForTurn } = parts.tasks;
    if (!pideSoloParadas(host)) return false;
    sueltaTarjetas(host);
    // Must be read after the cards are let go. An empty list passes too.
    if (!taskUsersForTurn(host.history()).every(isNote)) return false;
    if (hasOpenTask(host)) close(host);
    return true;
  };
}
