// The computer slept, or its clock was set. No time that was noted before says anything then.
import { MINUTE } from '../../../base/durations.ts';
import type { RunnerPorts } from '../ports.ts';

const GAP_MAX = 3 * MINUTE;

/** Every turn at work gets its whole time again. */
export function createJumpWatch({ clock, chats }: RunnerPorts) {
  let _ultimoVistazo = clock.now();

  return function look(): void {
    const now = clock.now();
    const gap = now - _ultimoVistazo;
    _ultimoVistazo = now;
    if (gap >= 0 && gap <= GAP_MAX) return;
    for (const { panel } of chats.all()) {
      if (!panel.busy) continue;
      Object.assign(panel, { _lastActivity: now, _stuckRecarga: 0, _turnStartedAt: now });
      if (panel._sentAt) panel._sentAt = now;
    }
  };
}
