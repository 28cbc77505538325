// What a task may spend on the judge and on restarts. It is stored with the chat, so a restart does not give it back.
import type { ChatHost } from '../../conversations/live/host.ts';
import type { Parts } from './parts.ts';

const set = ({ panel }: ChatHost, _stuckRestarts: number, _stuckJudged: number, _stuckToldUser: boolean) =>
  void Object.assign(panel, { _stuckRestarts, _stuckJudged, _stuckToldUser });

export function stuckLoad(host: ChatHost): void {
  const { avisos, juicios, dicho } = host.stuckBudget();
  if (host.panel._stuckJudged === undefined) set(host, avisos, juicios, dicho);
}

function keep(host: ChatHost): void {
  const { _stuckRestarts = 0, _stuckJudged = 0, _stuckToldUser = false } = host.panel;
  host.setStuckBudget({ avisos: _stuckRestarts, juicios: _stuckJudged, dicho: _stuckToldUser });
}

export function stuckSave(host: ChatHost): void {
  keep(host);
  void host.save();
}

/** For a new task, whose message takes it along to the disk. */
export function stuckReset(host: ChatHost): void {
  set(host, 0, 0, false);
  keep(host);
}

/** What a new task may spend on automatic turns, other accounts and the judge of silence. */
export function renewBudget(host: ChatHost, { watches }: Parts): void {
  watches.stuckReset(host);
  Object.assign(host.panel, { _autoChain: 0, _contDirs: null, _cuentasProbadas: 0, _cuentasSinSesion: null });
}
