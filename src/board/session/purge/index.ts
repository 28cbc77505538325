import type { Purges, SessionCore } from '../ports.ts';

export function createPurges(_core: SessionCore): Purges {
  return {
    kbPurgadas: () => new Map(),
    kbConservaPurgadas() {},
    kbLapidasCoherentes: () => false,
    kbRetiraLapidasIncoherentes() {},
    kbAjustaLapidasFuturas: () => 0,
    kbAplicaPurga() {},
    applyDeferredPurges() {},
    kbAvisaPapelera() {},
  };
}
