import type { SessionCore } from '../ports.ts';
import { msSince, waits } from './waits.ts';

const NOT_SAVED = '⚠ El tablero no se ha podido guardar en la carpeta .zuv: ';

/** Tells that the board is not saved: at once after a good save, then now and again while the failure lasts. */
export function kbAvisaDisco({ clock, state, toast }: SessionCore, why: string): void {
  if (state._kbAvisoDisco && msSince(clock, state._kbAvisoAt) < waits.betweenWarnings) return;
  Object.assign(state, { _kbAvisoDisco: true, _kbAvisoAt: clock.now() });
  toast(NOT_SAVED + (why || 'error'));
}

export const kbAvisaCopia = ({ toast }: SessionCore, message: string) => toast(`ℹ Tablero: ${message}`);
