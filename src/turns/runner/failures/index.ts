import type { Failures, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { createCuts } from './cuts.ts';
import { decide } from './decide.ts';
import { createNotes } from './notes.ts';
import { createSteps } from './steps.ts';

export function createFailures(ports: RunnerPorts, parts: Parts): Failures {
  const { stops } = parts;
  const steps = createSteps(ports, parts);

  return {
    handle(turn, answer) {
      const { host } = turn;
      const mayGoOn = stops.autoTurnAllowed(host, { counts: false });
      const step = decide(answer, { panel: host.panel, mayGoOn, now: ports.clock.now() });
      return steps[step](turn, answer);
    },
    ...createNotes(ports, parts),
    ...createCuts(ports, parts),
  };
}
