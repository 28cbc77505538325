import type { LoopParts, LoopPasses } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';

export function createPasses({ toast }: LoopPorts, _parts: LoopParts): LoopPasses {
  return {
    async runLoop(loop, manual) {
      if (manual) toast(`«${loop.name}» aún no puede ejecutarse.`);
    },
    abortLoopReqs() {},
    loopBackstage: ({ task }) => task,
    loopBackstageFull: async ({ task }) => task,
  };
}
