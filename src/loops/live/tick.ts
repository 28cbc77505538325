import type { ModelId } from '../../accounts/records.ts';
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

export const modelOf = ({ model }: Pick<Loop, 'model'>, { appModel }: LoopPorts['models']): ModelId =>
  model || appModel();

export function createTick({ api, chats, clock, models, repaint }: LoopPorts, parts: LoopParts): LoopParts['loopTick'] {
  function postpone(loop: Loop, isPaused: boolean): void {
    if (Boolean(loop._paused) === isPaused) return;
    loop._paused = isPaused;
    repaint();
  }

  /**
   * Forgets a pass whose work another computer with the same loops has done since. An order of its gate only this one
   * may know.
   */
  function forgetDone({ id, runs = [] }: Loop, now: number): void {
    const { pass } = parts.memories.of(id);
    if (!pass || pass.trigger !== undefined) return;
    const isDone = runs.some(({ state, at }) => state === 'ok' && at > pass.startedAt && at <= now);
    if (isDone) parts.memories.change(id, { pass: undefined });
  }

  /** Those that this page has looked at before. */
  const seen = new WeakSet<Loop>();

  function isDue(loop: Loop, now: number): boolean {
    forgetDone(loop, now);
    const { pass, findings = [] } = parts.memories.of(loop.id);
    // The clock was set back. Without this the loop would wait until it has caught up.
    loop.lastRunAt = Math.min(loop.lastRunAt, now);
    if (!seen.has(loop)) {
      // The application may have ended before the file of the loop knew of its last pass.
      loop.lastRunAt = Math.max(loop.lastRunAt, ...findings.map(({ at }) => at).filter((at) => at <= now));
      seen.add(loop);
    }
    const { wait, model } = pass ?? {};
    // Another model has limits and faults of its own.
    const hasOther = wait !== undefined && model !== undefined && model !== modelOf(loop, models);
    return hasOther || now - loop.lastRunAt >= (wait ?? waitOf(loop));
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
