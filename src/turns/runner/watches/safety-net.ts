// A task that nothing goes on with. What follows a turn's end lives in that turn, so one that died in an unforeseen way
// would leave its chat waiting for ever.
import { attempt } from '../../../base/answer.ts';
import { HOUR } from '../../../base/durations.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { esperaPropia, lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { AUTO_CHAIN_MAX } from '../../../outcome/ports.ts';
import type { FailedTurn } from '../../records.ts';
import { isIdle } from '../chat-state.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

/** The oldest task that is taken up. An older one is a conversation in which the user spoke last. */
const PARADO_MAX_MS = 6 * HOUR;

/** The failure that such a task goes on from. It is never shown. */
const PARADO: FailedTurn = { ok: false, error: 'ZUV_TURNO_PARADO', actions: [] };

/** Whether somebody should be at work on the chat. Not when it has ended, goes on by itself or waits for the user. */
function debeTrabajar(host: ChatHost, now: number): boolean {
  const { panel } = host;
  const history = host.history();
  const isOpening = panel._hydrating || panel._cargandoConv || panel._layoutConvId;
  const isAtWork = !isIdle(host) || panel._stuckChecking;
  const goesOnLater = esperaPropia(panel) || panel._cliIntento?.enCurso;
  // The chat says that it goes on only when the user writes.
  const isChainOver = (panel._autoChain ?? 0) > AUTO_CHAIN_MAX;
  if (!host.isCurrent() || isOpening || isAtWork || goesOnLater || isChainOver) return false;
  const lastSign = Math.max(panel._lastActivity ?? 0, history.findLast(({ ts, _shared }) => ts && !_shared)?.ts ?? 0);
  return now - lastSign <= PARADO_MAX_MS && host.state() !== 'stopped' && lastIsUnanswered(history);
}

export function createSafetyNet({ chats, clock }: RunnerPorts, { failures, leftTurns, stops }: Parts) {
  function resume(host: ChatHost): void {
    // Asked here although the resume asks too, for that one counts a cut whatever the answer.
    const mayGoOn = stops.autoTurnAllowed(host, { counts: false });
    // Its agent may be at work still, from before the page began.
    if (mayGoOn && !leftTurns.takeUp(host)) failures.reanudaTrasCorteExterno(host, PARADO);
  }

  return function barreParados(): void {
    for (const host of chats.all()) attempt(() => debeTrabajar(host, clock.now()) && resume(host));
  };
}
