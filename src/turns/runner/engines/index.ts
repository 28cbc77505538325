import type { Engines, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createEngines(_ports: RunnerPorts, _parts: Parts): Engines {
  return {
    async manejaMotorViejo() {},
    async handleInvalidModel() {},
    textoDeSesion: (_host, { error }) => error,
  };
}
