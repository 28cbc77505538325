import { kbNormalize } from '../../live/normalize.ts';
import type { SessionCore, Start } from '../ports.ts';

export function createStart({ api, clock, live, state }: SessionCore): Start {
  return {
    restauraTableroDelDisco() {
      const answer = api.kbLoadSync?.();
      if (answer?.ok && answer.value) live.KB = Object.assign(kbNormalize(answer.value, clock), { rev: answer.gen });
      state._kbLastSaved = JSON.stringify(live.KB);
      state._kbUltimoEnviado = state._kbLastSaved;
    },
    flushAtStart() {},
  };
}
