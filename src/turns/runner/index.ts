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

const MAKERS: { [Name in keyof Parts]: (ports: RunnerPorts, parts: Parts) => Parts[Name] } = {
  outcome: createOutcome,
  repairs: ({ storage }) => createRepairs(storage),
  tasks: createTasks,
  pauses: createPauses,
  checkpoints: createCheckpoints,
  stops: createStops,
  queue: createQueue,
  runs: createRuns,
  replies: createReplies,
  failures: createFailures,
  web: createWeb,
  limits: createLimits,
  engines: createEngines,
  resume: createResume,
  watches: createWatches,
  leftTurns: createLeftTurns,
  newcomers: createNewcomers,
};

/** A part while none is made yet. Whatever took a function out of it then would get nothing, and fail only much later. */
function unmade(name: keyof Parts): object {
  const get = (_: object, member: string | symbol) => {
    throw new Error(`"${name}.${String(member)}" is read while the parts are being made. Read it where it is called.`);
  };
  return Object.create(new Proxy({}, { get }));
}

/** Makes all parts of the runner. Starts nothing and reads nothing. */
export function createRunner(ports: RunnerPorts): Parts {
  const names = Object.keys(MAKERS) as (keyof Parts)[];
  const parts = Object.fromEntries(names.map((name) => [name, unmade(name)])) as unknown as Parts;
  const made = names.map((name) => [name, MAKERS[name](ports, parts)] as const);
  for (const [name, part] of made) Object.assign(Object.setPrototypeOf(parts[name], Object.prototype), part);
  return parts;
}
