import type { Parts, Resume } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { createAfterError } from './after-error.ts';
import { createCardReplies } from './card-replies.ts';
import { createRestart } from './restart.ts';

export function createResume(ports: RunnerPorts, parts: Parts): Resume {
  return {
    maybeResume: createRestart(ports, parts),
    ...createAfterError(parts),
    respuestaDeTarjetaEnChat: createCardReplies(ports.board),
  };
}
