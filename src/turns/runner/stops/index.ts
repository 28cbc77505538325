import type { Parts, Stops } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createStops(_ports: RunnerPorts, _parts: Parts): Stops {
  const lift = (host: Parameters<Stops['clearUserStopped']>[0]) => {
    host.setStopMark(false);
    return true;
  };
  return {
    isUserStopped: () => false,
    markUserStopped() {},
    markUserStoppedDurably: async () => true,
    clearUserStopped: lift,
    clearUserStoppedDurably: async (host) => lift(host),
    autoTurnAllowed: () => true,
    recoverExecutionCheckpoint() {},
  };
}
