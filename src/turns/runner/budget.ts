// What a task may spend by itself. Its part for the judge of silence and for restarts is stored with the chat, so a
// restart does not give that back.
import type { ChatHost } from '../../conversations/live/host.ts';
import type { Watched } from './watches/watched.ts';

const set = ({ panel }: Watched, _stuckRestarts: number, _stuckJudged: number, _stuckToldUser: boolean) =>
  void Object.assign(panel, { _stuckRestarts, _stuckJudged, _stuckToldUser });

export function stuckLoad(host: Watched): void {
  const { avisos, juicios, dicho } = host.stuckBudget();
  if (host.panel._stuckJudged === undefined) set(host, avisos, juicios, dicho);
}

function keep(host: Watched): void {
  const { _stuckRestarts = 0, _stuckJudged = 0, _stuckToldUser = false } = host.panel;
  host.setStuckBudget({ avisos: _stuckRestarts, juicios: _stuckJudged, dicho: _stuckToldUser });
}

export function stuckSave(host: Watched): void {
  keep(host);
  void host.save();
}

/**
 * Gives a new task its full budget for the judge of silence and for restarts. Its message takes that along to the disk.
 */
export function stuckReset(host: ChatHost): void {
  set(host, 0, 0, false);
  keep(host);
}

/** Gives a new task its full budget for all that goes on by itself, automatic turns and other accounts included. */
export function renewBudget(host: ChatHost): void {
  stuckReset(host);
  Object.assign(host.panel, { _autoChain: 0, _contDirs: null, _cuentasProbadas: 0, _cuentasSinSesion: null });
}
