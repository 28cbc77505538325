import type { Clock } from '../../../base/clock.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { RetryState } from '../../../conversations/live/turn.ts';
import { isIdle } from '../chat-state.ts';

type Timer = Extract<keyof RetryState, `${string}Timer`>;

interface Wait {
  timer: Timer;
  ms: number;
  /** What the user reads of the wait. */
  reason: string | undefined;
}

/**
 * Wakes a chat after a wait, of which it has one of each kind. If another turn runs by then, that one has the task, and
 * `run` has nothing to do.
 */
export function wakeAfter(clock: Clock, host: ChatHost, { timer, ms, reason }: Wait, run: () => void): void {
  const { panel } = host;
  panel[timer]?.();
  panel[timer] = clock.after(ms, () => {
    Object.assign(panel, { [timer]: null, _nextTry: null });
    if (!host.isCurrent()) return;
    if (isIdle(host)) run();
    host.showRest();
  });
  panel._nextTry = reason ? { reason, due: clock.monotonic() + ms } : null;
  host.showRest();
}

/** The wait before one of several tries. `times` counts from 1. */
export const growingWait = (first: number, factor: number, longest: number, times: number) =>
  Math.min(longest, first * factor ** (times - 1));
