import { onTestFinished } from 'vitest';
import { type Scenario, stepsOf } from './scenario.ts';
import { type Run, stateOf } from './state.ts';

const LOOK_EVERY_MS = 25;

/** Lets the test play the agent: `think` gives the steps of each turn that has no other scenario. */
export function playAgent({ path }: { path: string }, think: (run: Run) => Scenario): void {
  const state = stateOf(path);
  const answered = new Set<number>();
  state.keep('turn', [{ do: 'ask' }]);
  const look = setInterval(() => {
    for (const run of state.runs()) {
      if (run.waitingAt !== 'ask' || answered.has(run.startedAt)) continue;
      answered.add(run.startedAt);
      // The run goes by its start, not by its process id: a busy machine gives that to a later run as well.
      state.keep(`for-${run.startedAt}`, stepsOf(think(run)));
    }
  }, LOOK_EVERY_MS);
  onTestFinished(() => clearInterval(look));
}
