import { terminalTurnMessage } from '../../../outcome/terminal.ts';
import type { Failures, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createFailures({ clock, api }: RunnerPorts, _parts: Parts): Failures {
  const cierraTurnoConNota: Failures['cierraTurnoConNota'] = (host, answer, note) => {
    const message = terminalTurnMessage(host.history(), answer, note, clock.now());
    host.history().push(message);
    void host.save();
    host.draw(message);
  };
  return {
    handle({ host }, answer) {
      cierraTurnoConNota(host, answer, `⚠ ${answer.error.replace(/^⚠\s*/, '')}`);
      return 'closing';
    },
    reanudaTrasCorteExterno: () => false,
    cierraTurnoConNota,
    conLoHecho() {},
    webExecutionBlocked: () => api.webExecutionBlocked(),
    webCompleteOutcome: async () => {},
    start() {},
  };
}
