import type { LoopParts } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';

export function createTick({ clock }: LoopPorts, parts: LoopParts): LoopParts['loopTick'] {
  return () => {
    const now = clock.now();
    for (const loop of parts.list.LOOPS) {
      if (loop.enabled && !loop._running && now - loop.lastRunAt >= loop.intervalMin * 60_000)
        void parts.passes.runLoop(loop);
    }
  };
}
