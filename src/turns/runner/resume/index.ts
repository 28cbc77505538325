import type { Parts, Resume } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createResume(_ports: RunnerPorts, _parts: Parts): Resume {
  return {
    maybeResume() {},
    resumableAfterError: () => undefined,
    continueAfterError() {},
    respuestaDeTarjetaEnChat: () => 0,
  };
}
