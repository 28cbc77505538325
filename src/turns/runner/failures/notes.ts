// How a failed turn is closed, and what its next try is told.
import type { ChatMessage } from '../../../conversations/records.ts';
import { avisoAccionesHechas, mayHaveActed, terminalTurnMessage } from '../../../outcome/terminal.ts';
import type { TurnEffects } from '../../../outcome/turn.ts';
import type { Failures, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { showSentBack } from '../replies/sent-back.ts';

/** In the history for the agent alone. */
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
  parts: Parts,
): Pick<Failures, 'cierraTurnoConNota' | 'conLoHecho'> {
  return {
    cierraTurnoConNota(host, answer, note) {
      parts.repairs.resetRepairs(host.keys().repairs);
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
