// Ends a turn in place of its runner, which waits for an answer that will not come.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { waits } from '../../waits.ts';
import { isIdle } from '../chat-state.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { createCardRelease } from './card-release.ts';

/** What the chat says of a lost turn. These words keep a restart and a change of model from going on with the task. */
const LOST =
  '⚠ El proceso terminó sin devolver respuesta, así que la tarea NO está terminada. No repito nada automáticamente por ' +
  'si ya se ejecutaron acciones reales: pulsa ▶ o reenvía para continuar donde se quedó.';

export function createSettling(ports: RunnerPorts, { leftTurns, queue, runs, stops }: Parts) {
  const { api, board, clock, repaintOverview } = ports;
  const releaseCards = createCardRelease(ports);
  /**
   * The turns that were ended so, for as long as the page lives: an answer may come at any time, and would end the turn
   * that has followed.
   */
  const _settledReqs = new Set<string>();

  function freePanel({ panel }: ChatHost, reqId: string): void {
    if (panel._corteDeTarjetaReq === reqId) panel._corteDeTarjetaReq = null;
    Object.assign(panel, {
      reqId: null,
      _sentAt: 0,
      _silentRestart: false,
      _finalizing: false,
      _autoTurnRun: false,
    });
  }

  async function tell(host: ChatHost, reqId: string): Promise<void> {
    const note: ChatMessage = { role: 'assistant', content: host.word(LOST), ts: clock.now(), _unsafe: true };
    host.history().push(note);
    host.setPendingContinuation(null);
    attempt(() => host.draw(note));
    // The engine keeps a turn without a stored end for the next page, which would run it again.
    if (await host.saveProven({})) leftTurns.stored(reqId);
  }

  /**
   * Starts a turn again of which nothing ran, and whose task stands in the history. What waits behind it stays in the
   * queue until its end.
   */
  function startAgain(host: ChatHost): void {
    const history = host.history();
    clock.after(waits.unsentRetry, () => {
      // The start would lift a stop of the user, for the turn counts as the user's own.
      if (!isIdle(host) || host.history() !== history || stops.isUserStopped(host)) return;
      runs.start(host, { automatic: false });
    });
  }

  return {
    isSettled: (reqId: string) => _settledReqs.has(reqId),

    /** `presend`: the engine never got the turn. */
    forceSettleZombie(host: ChatHost, { presend }: { presend: boolean }): void {
      const { panel } = host;
      const reqId = panel.reqId ?? '';
      _settledReqs.add(reqId);
      const steps = [
        () => api.abort(reqId),
        () => host.clearProgress(reqId),
        () => host.clearStatus(),
        () => host.setBusy(false),
        () => freePanel(host, reqId),
        () => runs.countEnded(),
        () => !presend && void attemptAsync(() => tell(host, reqId)),
        () => releaseCards(host, reqId, presend),
        () => host.saveQueue(),
        () => (presend ? startAgain(host) : panel.queue.length > 0 && void queue.panelDrainOne(host)),
        () => board.refreshKbAgentPills(),
        repaintOverview,
      ];
      // A panel that stays half at work would be worse than any single failure.
      for (const step of steps) attempt<unknown>(step);
    },
  };
}
