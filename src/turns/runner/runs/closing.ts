// What follows every turn that came to an end, whatever the end was.
import { STOPS_OF_USER } from '../../../chat/endings.ts';
import { isVisible } from '../../../outcome/tasks/kinds.ts';
import type { TurnAnswer } from '../../records.ts';
import { holdsQueue } from '../failures/kinds.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { hasPanel, type Run } from './run.ts';

export function createClosing({ isWeb, repaintOverview }: RunnerPorts, parts: Parts) {
  /** A stop holds the queue back, unless it was one card's, or the user has written since and so lifted it. */
  function goesOn({ host, reqId }: Run, answer: TurnAnswer): boolean {
    const { panel } = host;
    if (parts.stops.isUserStopped(host)) return false;
    if (!answer.ok && holdsQueue(answer)) return false;
    const isStopped = answer.ok && answer.aborted;
    // A page that has begun anew since knows of a card's stop by its reason alone.
    const isAsked = isStopped && (STOPS_OF_USER.includes(answer.abortReason) || panel._corteDeTarjetaReq === reqId);
    if (isStopped && !isAsked) return false;
    if (panel.queue.length > 0) return true;
    return answer.ok && !isStopped && parts.tasks.sigueTieneMas(host.history(), panel._turnTaskUsers);
  }

  /** True when the next task of the chat may begin. */
  return async function close(run: Run, answer: TurnAnswer): Promise<boolean> {
    const { host, reqId } = run;
    const { panel } = host;
    if (isWeb) {
      const confirmed = host.history().find(({ _webExecutionId }) => _webExecutionId === reqId);
      await parts.web.webCompleteOutcome(host, reqId, confirmed);
    }
    repaintOverview();
    if (!hasPanel(run)) return false;
    // Who has written on the phone may be reading here.
    if (!panel._autoTurnRun && !host.history().findLast(isVisible)?._tg) host.focus();
    panel._autoTurnRun = false;
    if (answer.ok && answer.aborted && panel.queue.length > 0) host.saveQueue();
    return goesOn(run, answer);
  };
}
