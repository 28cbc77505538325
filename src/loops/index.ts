import { createList } from './live/index.ts';
import { createMemories } from './live/memory.ts';
import { createTick } from './live/tick.ts';
import type { LoopParts } from './parts.ts';
import { createAgents } from './pass/agents.ts';
import { createPasses } from './pass/index.ts';
import type { LoopPorts } from './ports.ts';
import { createReports } from './reports.ts';

/** Loops at work, without a window. */
export function createLoops(ports: LoopPorts): LoopParts {
  const parts = {} as LoopParts;
  return Object.assign(parts, {
    memories: createMemories(ports.storage),
    agents: createAgents(ports),
    list: createList(ports, parts),
    passes: createPasses(ports, parts),
    loopTick: createTick(ports, parts),
    loopReport: createReports(ports),
  });
}
