// What becomes of a turn whose model cannot run: its engine is too old, or the provider does not know it. The user's
// choice of a model never changes.
import { sentenceOf } from '../failures/wording.ts';
import type { Engines, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { modelFailure } from './failure.ts';
import { listadoFresco } from './models.ts';
import { retired } from './notes.ts';
import { createStaleEngines } from './stale.ts';

const SAYS_HOW_TO_GO_ON = /▶|reenvía tu mensaje|resend your message/i;

export function createEngines(ports: RunnerPorts, parts: Parts): Engines {
  return {
    manejaMotorViejo: createStaleEngines(ports, parts),

    async handleInvalidModel(host, answer) {
      const { model, isCurrent, mayGoOn, runAgain, close } = modelFailure(parts, host, answer);
      const isListed = await listadoFresco(ports.api, model);
      if (!isCurrent()) return;
      const error = sentenceOf(answer);
      if (!isListed) return close(retired(error));
      host.panel._badModelRetried = true;
      if (mayGoOn()) runAgain();
      else close(`⚠ ${error}`);
    },

    textoDeSesion(answer) {
      const sentence = sentenceOf(answer);
      return SAYS_HOW_TO_GO_ON.test(sentence) ? sentence : `${sentence} Pulsa ▶ para seguir.`;
    },
  };
}
