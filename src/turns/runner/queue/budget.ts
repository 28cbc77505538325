import type { ChatHost } from '../../../conversations/live/host.ts';
import type { Parts } from '../parts.ts';

/** What a new task may spend on automatic turns, other accounts and the judge of silence. */
export function renewBudget(host: ChatHost, { watches }: Parts): void {
  watches.stuckReset(host);
  Object.assign(host.panel, { _autoChain: 0, _contDirs: null, _cuentasProbadas: 0, _cuentasSinSesion: null });
}
