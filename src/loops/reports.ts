import type { LoopParts } from './parts.ts';
import type { LoopPorts } from './ports.ts';

export function createReports({ report }: LoopPorts): LoopParts['loopReport'] {
  return ({ name }, _state, note) => report(`**${name}** — ${note}`);
}
