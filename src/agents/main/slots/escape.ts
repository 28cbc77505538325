// A waiting turn enters anyway after a while, so that a hard cap never turns into a hang.
import type { Cancel, Clock } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';
import { esPrioritario, raizDe } from '../running-turns.ts';
import { CRITICAL, NORMAL, type PressureLevel } from './levels.ts';

export interface Escapes {
  /** Calls `enter` when the turn has waited long enough. Time at too high a level does not count. */
  start(reqId: string, enter: () => void): Cancel;
  releaseEarlyEntry(reqId: string): void;
}

export function createEscapes(clock: Clock, level: () => PressureLevel): Escapes {
  const _adelantosGastados = new Set<string>();

  /** One early entry in the whole application: with room for one agent, three panels must not all get in. */
  const mayEnterEarly = (reqId: string) => esPrioritario(reqId) && _adelantosGastados.size === 0;

  return {
    start(reqId, enter) {
      let early = mayEnterEarly(reqId);
      const tick = early ? waits.earlyEntryTick : waits.slotTick;
      let waited = 0;
      const cancel = clock.every(tick, () => {
        const healthy = early ? level() !== CRITICAL : level() === NORMAL;
        if (!healthy) return;
        waited += tick;
        if (waited < (early ? waits.earlyEntry : waits.CLI_ESPERA_MAX_MS)) return;
        if (early && !mayEnterEarly(reqId)) {
          early = false;
          return;
        }
        if (early) _adelantosGastados.add(raizDe(reqId));
        cancel();
        enter();
      });
      return cancel;
    },
    releaseEarlyEntry: (reqId) => void _adelantosGastados.delete(raizDe(reqId)),
  };
}
