// A reply that could not be applied. Its words stay in the chat all the same: without them its task would count as
// unanswered, and its agent would do it again and again, each time to end here.
import { codeOf, messageOf } from '../../../base/answer.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { limpiaColaAbierta } from '../../../outcome/marks.ts';
import { stopWithRecord, terminalTurnMessage } from '../../../outcome/terminal.ts';
import { visible } from '../../../outcome/visible.ts';
import type { RanTurn } from '../../records.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import type { Run } from './run.ts';

/** The `code` of a failure: earlier parts of the task's deliverable cannot be put together with this one. */
const DELIVERY_ASSEMBLY = 'ZUV_DELIVERY_ASSEMBLY';

const NOT_ASSEMBLED =
  '⚠ No se pudieron componer las entregas anteriores. La tarea sigue pendiente y el turno está detenido; revisa los ' +
  'datos guardados antes de continuar.';
const NOT_APPLIED = '⚠ Esta respuesta no se pudo procesar del todo. Comprueba lo hecho antes de continuar.';

export function createBrokenReplies(ports: RunnerPorts, { stops }: Parts) {
  function recordOf({ host, actions }: Run, answer: RanTurn, failure: unknown, warning: string): ChatMessage {
    const content = [limpiaColaAbierta(visible(answer.text)), warning].filter(Boolean).join('\n\n');
    const ending = { ...answer, error: messageOf(failure), safeToReplay: false };
    return { ...terminalTurnMessage(host.history(), ending, content, ports.clock.now()), appActions: [...actions] };
  }

  /** Keeps the words of such a reply. True when the chat may go on. Saving it is up to the caller. */
  return function keepBroken(run: Run, answer: RanTurn, failure: unknown): boolean {
    const { host } = run;
    if (codeOf(failure) === DELIVERY_ASSEMBLY) {
      const _qid = `assembly-failure:${crypto.randomUUID()}`;
      const record = { ...recordOf(run, answer, failure, NOT_ASSEMBLED), _qid, _assemblyFailure: true };
      stopWithRecord(ports, { stops }, host, record);
      return false;
    }
    if (lastIsUnanswered(host.history())) {
      const record = recordOf(run, answer, failure, NOT_APPLIED);
      host.history().push(record);
      host.draw(record);
    }
    // There, a turn that is not confirmed holds the next ones.
    return !ports.isWeb;
  };
}
