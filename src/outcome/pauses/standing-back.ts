// The application's nudges for cards stand back for a task that was cut, for as long as it may still resume by itself.
import type { Clock } from '../../base/clock.ts';
import { MINUTE } from '../../base/durations.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { esperaPropia, tareaCortada } from '../../conversations/unanswered.ts';
import type { OutcomeParts } from '../ports.ts';

/** How long a cut task may take to resume by itself. */
const EMPUJE_GRACIA_CORTADA = 3 * MINUTE;
const NAME_LENGTH = 40;

function nameOfCut(host: ChatHost): string {
  const { _qid, ts, content = '' } = host.history().findLast(({ role, _shared }) => role === 'user' && !_shared) ?? {};
  return `${_qid || ts}|${content.slice(0, NAME_LENGTH)}`;
}

export function createStandingBack({ clock }: { clock: Clock }, parts: OutcomeParts) {
  return function empujeEsperaACortada(host: ChatHost, cardIds: readonly string[]): boolean {
    const { panel } = host;
    const { stops, tasks } = parts;
    if (!tareaCortada(host, host.history(), tasks.taskWaitOnly) || stops.isUserStopped(host)) {
      panel._cortadaVista = null;
      return false;
    }
    // This nudge is how the cut task itself resumes.
    if (tasks.tarjetasDeLoCortado(host.history()).some((id) => cardIds.includes(id))) return false;
    if (esperaPropia(panel)) return true;
    const k = nameOfCut(host);
    if (panel._cortadaVista?.k !== k) panel._cortadaVista = { k, t: clock.monotonic() };
    return clock.monotonic() - panel._cortadaVista.t < EMPUJE_GRACIA_CORTADA;
  };
}
