// Earlier parts of a task's deliverable are stored in the chat, and cannot be put together with the last one.
import { messageOf } from '../../../base/answer.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { stopWithRecord, terminalTurnMessage } from '../../../outcome/terminal.ts';
import { visible } from '../../../outcome/visible.ts';
import type { TurnAnswer } from '../../records.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import type { Run } from './run.ts';

/** The `code` of the failure. */
export const DELIVERY_ASSEMBLY = 'ZUV_DELIVERY_ASSEMBLY';

const WARNING =
  '⚠ No se pudieron componer las entregas anteriores. La tarea sigue pendiente y el turno está detenido; revisa los ' +
  'datos guardados antes de continuar.';

/** The reply is shown as far as it goes, and the chat stands until the user has looked at it. */
export async function stopUnassembled(
  ports: RunnerPorts,
  parts: Parts,
  { host, actions }: Run,
  answer: TurnAnswer,
  failure: unknown,
): Promise<void> {
  const reply = answer.ok ? visible(answer.text) : '';
  const content = [reply, WARNING].filter(Boolean).join('\n\n');
  const ending = { ...answer, error: messageOf(failure), safeToReplay: false };
  const message: ChatMessage = {
    ...terminalTurnMessage(host.history(), ending, content, ports.clock.now()),
    _qid: `assembly-failure:${crypto.randomUUID()}`,
    _assemblyFailure: true,
    appActions: [...actions],
  };
  stopWithRecord(ports, parts, host, message);
  await host.save();
}
