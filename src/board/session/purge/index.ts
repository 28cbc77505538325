/*
 * Joins register, tombstones and purging over one session core into a single object. The
 * register's note function is handed to purging and left out of the result, as is
 * kbRetiraLapidasIncoherentes, which runs from a report. A report empties cards first and touches
 * incoherent tombstones last.
 */
import { MINUTE } from '../../../base/durations.ts';
import type { Purges, SessionCore } from '../ports.ts';
import { msSince } from '../saves/waits.ts';
import { createPurging } from './apply.ts';
import { createRegister } from './register.ts';
import { createTombstones } from './tombstones.ts';

const CHATS_ARE_READ_ONLY =
  'La papelera de 2 días no puede vaciar los chats: el historial está en sólo lectura (demasiado grande o ilegible)';

const BETWEEN_NOTICES = 10 * MINUTE;

export function createPurges(core: SessionCore): Purges {
  const { clock, live, parts, state, toast } = core;
  let _kbPapeleraAvisoAt = 0;
  const { kbApuntaPurgadas, ...register } = createRegister(core);
  const tombstones = createTombstones(core);
  const { kbRetiraLapidasIncoherentes, ...purging } = createPurging(core, kbApuntaPurgadas);

  function kbAvisaPapelera(): void {
    if (msSince(clock, _kbPapeleraAvisoAt) < BETWEEN_NOTICES) return;
    _kbPapeleraAvisoAt = clock.now();
    toast(CHATS_ARE_READ_ONLY);
  }

  return {
    ...register,
    ...tombstones,
    ...purging,
    applyPurgeReport({ ids, marcas, registro, bloqueada, incoherentes }) {
      purging.kbAplicaPurga(ids, marcas);
      // These ids come without marks, so a card still within its two days in the trash is left
      // alone.
      if (registro.length > 0) purging.kbAplicaPurga(registro);
      if (bloqueada) kbAvisaPapelera();
      if (incoherentes.length > 0) kbRetiraLapidasIncoherentes();
    },
    mendTombstonesAtStart() {
      const isMended = tombstones.kbLapidasCoherentes();
      if (tombstones.kbAjustaLapidasFuturas() === 0 && !isMended) return;
      // The mended board counts as the last saved one, so the mending adds no undo step.
      state._kbLastSaved = JSON.stringify(live.KB);
      parts.kbProgramaTick(isMended ? undefined : 5_000);
    },
  };
}
