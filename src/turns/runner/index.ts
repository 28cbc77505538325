// The turns of every chat, from a message to its stored answer, put together once.
import { createCheckpoints } from '../../outcome/checkpoint/index.ts';
import { createOutcome } from '../../outcome/index.ts';
import { createPauses } from '../../outcome/pauses/index.ts';
import { createRepairs } from '../../outcome/repairs.ts';
import { createTasks } from '../../outcome/tasks/index.ts';
import { createEngines } from './engines/index.ts';
import { createFailures } from './failures/index.ts';
import { createLeftTurns } from './left-turns.ts';
import { createLimits } from './limits/index.ts';
import { createNewcomers } from './newcomers/index.ts';
import type { Parts } from './parts.ts';
import type { RunnerPorts } from './ports.ts';
import { createQueue } from './queue/index.ts';
import { createReplies } from './replies/index.ts';
import { createResume } from './resume/index.ts';
import { createRuns } from './runs/index.ts';
import { createStops } from './stops/index.ts';
import { createWatches } from './watches/index.ts';
import { createWeb } from './web.ts';

/** Makes all parts of the runner. Starts nothing and reads nothing. */
export function createRunner(ports: RunnerPorts): Parts {
  const parts = {} as Parts;
  return Object.assign(parts, {
    outcome: createOutcome(ports, parts),
    repairs: createRepairs(ports.storage),
    tasks: createTasks(ports, parts),
    pauses: createPauses(ports, parts),
    checkpoints: createCheckpoints(ports, parts),
    stops: createStops(ports, parts),
    queue: createQueue(ports, parts),
    runs: createRuns(ports, parts),
    replies: createReplies(ports, parts),
    failures: createFailures(ports, parts),
    web: createWeb(ports),
    limits: createLimits(ports, parts),
    engines: createEngines(ports, parts),
    resume: createResume(ports, parts),
    watches: createWatches(ports, parts),
    leftTurns: createLeftTurns(ports, parts),
    newcomers: createNewcomers(ports, parts),
  });
}
