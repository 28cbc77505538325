import { kbNormalize } from '../../live/normalize.ts';
import type { Adoption, SessionCore } from '../ports.ts';

export function createAdoption({ clock, live, screen }: SessionCore): Adoption {
  return {
    kbRestauraEnSitio(document) {
      live.KB = document;
      return 0;
    },
    kbAdopta(document, gen) {
      live.KB = Object.assign(kbNormalize(document, clock), { rev: gen });
      screen.repaint();
    },
    kbAdoptaConAviso(document, gen) {
      this.kbAdopta(document, gen);
    },
    kbDiscoManda: ({ ok, gen = 0 }) => ok && gen > (live.KB.rev ?? 0),
  };
}
