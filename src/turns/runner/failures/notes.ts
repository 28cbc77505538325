// How a failed turn is closed: the reply that was sent back, the cards, the note to the user, and what the next try is
// told.
import type { CardBoard } from '../../../board/card-board.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { avisoAccionesHechas, mayHaveActed, terminalTurnMessage } from '../../../outcome/terminal.ts';
import type { ChatTurn, TurnEffects } from '../../../outcome/turn.ts';
import type { Failures, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

/** Shows the user the reply that was sent back, with what is wrong with it, when its agent has not come to mend it. */
export function showSentBack(host: ChatHost): void {
  const { panel } = host;
  const { reply, issue = '' } = panel._sentBack ?? {};
  panel._sentBack = null;
  if (!reply?.content) return;
  delete reply._hidden;
  if (!host.history().includes(reply)) host.history().push(reply);
  host.draw(reply);
  host.warn(reply, issue);
}

/**
 * Leaves the work of the turn's cards to the user's ▶, and has each card say why it stands. One for which that was
 * pressed while the turn came to its end belongs to the next turn.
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

/** A note that stands in the history for the agent alone. */
export function hiddenNote(answer: TurnEffects, content: string, ts: number): ChatMessage {
  return { ...terminalTurnMessage([], answer, `↻ ${content}`, ts), _hidden: true };
}

/** The note of what was done, which another cut or restart without news does not repeat. */
export function noteDone(history: ChatMessage[], { actions }: TurnEffects): ChatMessage {
  const note = avisoAccionesHechas(actions);
  const last = history.findLast(({ _shared }) => !_shared);
  if (last?.content === note.content) return last;
  history.push(note);
  return note;
}

export function createNotes(
  { clock, repaintOverview }: RunnerPorts,
  { repairs }: Parts,
): Pick<Failures, 'cierraTurnoConNota' | 'conLoHecho'> {
  return {
    cierraTurnoConNota(host, answer, note) {
      repairs.resetRepairs(host.keys().repairs);
      showSentBack(host);
      const message = terminalTurnMessage(host.history(), answer, host.word(note), clock.now());
      if (answer.lasting) message._lasting = true;
      host.history().push(message);
      host.draw(message);
      // The task may have been waiting for another try.
      host.showRest();
      void host.save();
      repaintOverview();
    },

    conLoHecho(host, answer) {
      if (mayHaveActed(answer)) host.history().push(avisoAccionesHechas(answer.actions));
    },
  };
}
