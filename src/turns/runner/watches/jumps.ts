// The computer slept, or its clock was set. No time that was noted before says anything then.
import { MINUTE } from '../../../base/durations.ts';
import type { StuckPorts } from './stuck.ts';
import type { WatchedPanel } from './watched.ts';

const GAP_MAX = 3 * MINUTE;

/** Gives a turn at work its whole time again. */
export function renewTurn(panel: WatchedPanel, now: number): void {
  Object.assign(panel, { _lastActivity: now, _stuckRecarga: 0, _turnStartedAt: now });
  if (panel._sentAt) panel._sentAt = now;
}

/**
 * Moves the times of a chat at rest. A task that was left an hour ago is no older after a night, and no limit lifts
 * later because the clock went back.
 */
function moveTimes(panel: WatchedPanel, gap: number, now: number): void {
  const { _lastActivity, _tokenResetAt } = panel;
  if (_lastActivity) panel._lastActivity = Math.min(_lastActivity + gap, now);
  if (_tokenResetAt && gap < 0) panel._tokenResetAt = _tokenResetAt + gap;
}

export function createJumpWatch({ clock, chats }: Pick<StuckPorts, 'clock' | 'chats'>) {
  let _ultimoVistazo = clock.now();

  return function look(): void {
    const now = clock.now();
    const gap = now - _ultimoVistazo;
    _ultimoVistazo = now;
    if (gap >= 0 && gap <= GAP_MAX) return;
    for (const { panel } of chats.all()) {
      if (panel.busy) renewTurn(panel, now);
      else moveTimes(panel, gap, now);
    }
  };
}
