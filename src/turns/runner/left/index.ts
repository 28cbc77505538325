import type { LeftTurns, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createLeftTurns(_ports: RunnerPorts, _parts: Parts): LeftTurns {
  return { load: async () => {}, takeUp: () => false, stored() {} };
}
