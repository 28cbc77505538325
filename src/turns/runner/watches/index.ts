import type { Parts, Watches } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createWatches(_ports: RunnerPorts, _parts: Parts): Watches {
  return { isSettled: () => false, stuckReset() {}, sleepWhenIdle() {}, start() {} };
}
