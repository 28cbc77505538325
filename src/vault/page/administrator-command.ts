// A command that an agent has macOS run as administrator. Its output reaches the agent with the next turn.
import { attempt, messageOf } from '../../base/answer.ts';
import { textOf } from '../../base/json.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { encodedDirective, fieldsOf } from '../../outcome/directives/directive.ts';
import { doneInDoubt } from '../../outcome/directives/outcomes.ts';
import { toldAs } from '../../outcome/line-text.ts';
import { marcasFuera } from '../../outcome/marks.ts';
import type { Directive, ReplyTurn } from '../../outcome/reply-outcome.ts';
import type { PrivilegedOutcome, PrivilegedRequest } from '../channels.ts';
import { waits } from '../waits.ts';

const OUTPUT_MAX = 4000;
const MODES = ['prompt', 'unattended', 'auto'] as const;

const AT_WORK = 'Orden de administrador en marcha';
const FAILED = 'administrator command failed';
const NO_COMMAND = 'La orden de administrador no se ha ejecutado.';
const TURN_IS_OVER = 'el turno ya no está en su chat';

/** The output without directives: the agent may quote it in its next reply, where none may act. */
const quoted = (output: string) => marcasFuera(output.slice(0, OUTPUT_MAX).toWellFormed());

const notRun = (isUnavailable = false) =>
  isUnavailable
    ? toldAs(
        '⚠ administrator commands are not available on this system',
        `${NO_COMMAND} En este sistema no puedo: pídemela por escrito, y ejecútala tú en una terminal.`,
      )
    : toldAs(`⚠ ${FAILED}`, `${NO_COMMAND} Pregúntame el motivo.`);

function outcomeOf(answer: PrivilegedOutcome): { action: string; note: string } {
  if (answer.ok) {
    const output = quoted(answer.output) || '(no output)';
    return {
      action: 'ran an administrator command',
      note: `[VERIFIED by the app — an administrator command was run. Its output:\n${output}]`,
    };
  }
  if (answer.cancelled) {
    return {
      action: toldAs(
        '⚠ administrator authorization was cancelled',
        `${NO_COMMAND} No le diste permiso: pídemela otra vez si la quieres.`,
      ),
      note:
        '[The user CANCELLED the administrator authorization dialog — the command did NOT run. Say so plainly; do not ' +
        'retry unless asked.]',
    };
  }
  const error = quoted(answer.error) || 'unknown error';
  return {
    action: answer.hasBegun ? doneInDoubt('privileged_run', FAILED) : notRun(answer.unavailable),
    note: `[The administrator command FAILED: ${error}. Report this honestly.]`,
  };
}

export function administratorCommand(context: Pick<PageContext, 'api' | 'clock'>): Directive {
  async function runFor({ owns, reqId }: ReplyTurn, request: PrivilegedRequest): Promise<PrivilegedOutcome> {
    const { api, clock } = context;
    const { command, cwd, mode } = request;
    // Nobody may be asked for a password in the name of a turn that is over.
    const stopLooking = clock.every(waits.askingTurnLook, () => {
      if (!owns()) api.abort(reqId, TURN_IS_OVER);
    });
    try {
      return await api.privilegedRun(command, cwd, mode, reqId);
    } catch (failure) {
      return { ok: false, error: messageOf(failure), hasBegun: true };
    } finally {
      stopLooking();
    }
  }

  return encodedDirective({
    name: 'privileged_run',
    read(text): PrivilegedRequest | undefined {
      const { command, cwd, mode } = fieldsOf(text);
      if (!textOf(command).trim()) return undefined;
      return { command: textOf(command), cwd: textOf(cwd), mode: MODES.find((known) => known === mode) };
    },
    async carryOut(request, turn) {
      const { host, reqId } = turn;
      host.showStatus(reqId);
      host.showNews({ summary: AT_WORK });
      const { action, note } = outcomeOf(await runFor(turn, request));
      // A later turn may have its own sign there.
      if (host.panel.reqId === reqId) attempt(() => host.clearStatus());
      attempt(() => host.clearProgress(reqId));
      if (!turn.owns()) return undefined;
      host.history().push({ role: 'user', content: note, _system: true });
      return action;
    },
  });
}
