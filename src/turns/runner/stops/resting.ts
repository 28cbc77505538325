// How a chat comes to rest without its user's ✕: its panel is taken away, or it is opened again after that.
import { within } from '../../../base/clock.ts';
import { STOP_NOT_SAVED, stoppedBecause } from '../../../chat/endings.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { isVisible } from '../../../outcome/tasks/kinds.ts';
import { waits } from '../../waits.ts';
import { hasWorkLeft } from '../chat-state.ts';
import type { Parts, Stops } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { canContinue } from '../queue/order.ts';

const LEFT_OPEN = 'En pausa: aquí quedó trabajo a medias. Escribe «continúa» para seguir.';
const LEFT_WAITING =
  'En pausa: tus mensajes siguen en cola. Continúan cuando escribas algo, o pulsa «↑ dirigir ahora» en uno.';
const NOTICE_MS = 6000;

export function createResting(
  { api, clock, toast }: RunnerPorts,
  { failures, runs, stops, tasks }: Parts,
): Pick<Stops, 'rest' | 'leave'> {
  function rest(host: ChatHost): void {
    const { panel } = host;
    if (hasWorkLeft(host, { tasks })) {
      const isOpen = panel.queue.length === 0 || lastIsUnanswered(host.history()) || canContinue(host, { tasks });
      panel._nextTry = { reason: isOpen ? LEFT_OPEN : LEFT_WAITING, awaitsUser: true };
    }
    host.showRest();
    if (host.hasStopMark()) return;
    panel._userStopped = 1;
    host.setStopMark(true);
    const last = host.history().findLast(isVisible);
    const wasNeverBegun = last?._sinLanzar;
    if (wasNeverBegun) delete last._sinLanzar;
    // Otherwise the chat itself is not saved: that would count as activity.
    void (wasNeverBegun ? host.save() : host.saveStopMark());
  }

  /** Cuts the running turn, and waits until it has told what it did. */
  async function cutTurn(host: ChatHost, reason: string): Promise<void> {
    const { panel } = host;
    if (panel.busy && panel.reqId) {
      const saving = stops.markUserStoppedDurably(host);
      api.abort(panel.reqId, reason);
      void saving.then((isSaved) => isSaved || toast(STOP_NOT_SAVED, NOTICE_MS));
    }
    const ended = runs.ended(host);
    await within(clock, waits.lastWords, ended, undefined);
    // Its effects come to an end by themselves, and one that is cut off may be done or not.
    if (panel._finalizing) await ended;
  }

  return {
    rest,

    async leave(host, reason, { keepsLimit }) {
      const { panel } = host;
      panel._leaving = true;
      const wasBusy = panel.busy;
      await cutTurn(host, reason);
      const isKept = keepsLimit && panel._waitingTokens && !stops.isUserStopped(host);
      if (isKept || !hasWorkLeft(host, { tasks })) return;
      if (lastIsUnanswered(host.history())) {
        panel._stoppedUnfinished = true;
        // A turn that has not ended by now may still do something.
        const effects = { aborted: true, ...(wasBusy && { safeToReplay: false }) };
        failures.cierraTurnoConNota(host, effects, stoppedBecause(reason));
      }
      stops.markUserStopped(host);
      await host.saveProven({});
    },
  };
}
