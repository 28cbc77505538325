import { MINUTE } from '../../base/durations.ts';
import type { LoopParts } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';
import type { Loop } from '../records.ts';

const LONGEST_BACK_OFF = 15 * MINUTE;

/** How long a loop waits from the end of a pass to the next one. */
export function waitOf({ mode, intervalMin, _fails = 0 }: Pick<Loop, 'mode' | 'intervalMin' | '_fails'>): number {
  if (mode !== 'inf') return intervalMin * MINUTE;
  return _fails > 0 ? Math.min(MINUTE * 2 ** (_fails - 1), LONGEST_BACK_OFF) : 0;
}

export function createTick({ api, chats, clock, repaint }: LoopPorts, parts: LoopParts): LoopParts['loopTick'] {
  function postpone(loop: Loop, isPaused: boolean): void {
    if (Boolean(loop._paused) === isPaused) return;
    loop._paused = isPaused;
    repaint();
  }

  function isDue(loop: Loop, now: number): boolean {
    // The clock was set back. Without this the loop would wait until it has caught up.
    loop.lastRunAt = Math.min(loop.lastRunAt, now);
    return now - loop.lastRunAt >= waitOf(loop);
  }

  return () => {
    const { list, passes } = parts;
    list.keepUp();
    if (api.webExecutionBlocked()) return;
    const now = clock.now();
    for (const loop of [...list.LOOPS]) {
      if (loop._running || loop._killed) continue;
      if (loop._pendingEdit) {
        list.applyPendingLoopEdit(loop);
        repaint();
      }
      // A loop that waits for an agent stays switched on.
      postpone(loop, loop.enabled && loop.ctxConv !== '' && chats.isAgentWorking(loop.ctxConv));
      if (loop.enabled && !loop._paused && isDue(loop, now)) void passes.runLoop(loop);
    }
  };
}
