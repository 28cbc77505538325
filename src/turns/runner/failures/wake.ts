import type { Clock } from '../../../base/clock.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { RetryState } from '../../../conversations/live/turn.ts';
import { isIdle } from '../chat-state.ts';

type Timer = Extract<keyof RetryState, `${string}Timer`>;

/** A chat has one of each kind. Another turn that runs by then has the task, and `run` has nothing to do. */
export function wakeAfter(clock: Clock, host: ChatHost, timer: Timer, ms: number, run: () => void): void {
  const { panel } = host;
  panel[timer]?.();
  panel[timer] = clock.after(ms, () => {
    panel[timer] = null;
    if (host.isCurrent() && isIdle(host)) run();
  });
}

/** `times` counts from 1. */
export const growingWait = (first: number, factor: number, longest: number, times: number) =>
  Math.min(longest, first * factor ** (times - 1));
