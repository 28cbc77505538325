// From the answer of a turn until its panel is free for the next one.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { STOPS_OF_USER } from '../../../chat/endings.ts';
import { esperaPropia } from '../../../conversations/unanswered.ts';
import { isVisible } from '../../../outcome/tasks/kinds.ts';
import type { TurnAnswer } from '../../records.ts';
import { isVeryLong } from '../chat-state.ts';
import { holdsQueue } from '../failures/kinds.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { holdBack } from '../queue/order.ts';
import { createBrokenReplies } from './broken-reply.ts';
import { hasPanel, type Run, showIdle } from './run.ts';

/** What follows every turn that came to an end, whatever the end was. */
function createClosing({ isWeb, repaintOverview }: RunnerPorts, { stops, tasks, web }: Parts) {
  /**
   * Whether the chat goes on. A stop holds the queue back, unless it was one card's, or the user has written since and
   * so lifted it.
   */
  function goesOn({ host, reqId }: Run, answer: TurnAnswer): boolean {
    const { panel } = host;
    if (stops.isUserStopped(host)) return false;
    if (!answer.ok && holdsQueue(answer)) {
      // What is tried again by itself needs no word of the user, and the queue follows it.
      if (!esperaPropia(panel)) holdBack(host, { tasks });
      return false;
    }
    const isStopped = answer.ok && answer.aborted;
    // A page that has begun anew since knows of a card's stop by its reason alone.
    const isAsked = isStopped && (STOPS_OF_USER.includes(answer.abortReason) || panel._corteDeTarjetaReq === reqId);
    if (isStopped && !isAsked) return false;
    if (panel.queue.length > 0) return true;
    return answer.ok && !isStopped && tasks.sigueTieneMas(host.history(), panel._turnTaskUsers);
  }

  /** Closes the turn. True when the next task of the chat may begin. */
  return async function close(run: Run, answer: TurnAnswer): Promise<boolean> {
    const { host, reqId } = run;
    const { panel } = host;
    if (isWeb) {
      const confirmed = host.history().find(({ _webExecutionId }) => _webExecutionId === reqId);
      await web.webCompleteOutcome(host, reqId, confirmed);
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

const CAME_LATE =
  '[The user gave the notice above while you were finishing that reply. Handle it now, and redo nothing that is done.]';

export function createFinalization(ports: RunnerPorts, parts: Parts) {
  const { board, chats, clock } = ports;
  const { failures, leftTurns, queue, repairs, replies, runs, stops } = parts;
  const close = createClosing(ports, parts);
  const keepBroken = createBrokenReplies(ports, parts);
  let _postTurn = 0;

  /**
   * Tells the engine that the turn's end is stored. Until then it keeps the answer for a page that has to begin anew.
   */
  async function tellStored({ host, reqId, chatKey }: Run): Promise<void> {
    // A chat that has left the panel was saved by whoever took it out.
    const isHere = host.isCurrent() && host.keys().turn === chatKey;
    if (!isHere || (await host.saveProven({}))) leftTurns.stored(reqId);
  }

  /** The same, but the page of a very long chat gets a breath before, because the turn's end has just saved it. */
  async function tellStoredApart(run: Run): Promise<void> {
    if (isVeryLong(run.host.history())) await pause(clock, 0);
    await tellStored(run);
  }

  /** Ends a turn whose answer could not be applied. True when the next task of the chat may begin. */
  async function endBroken(run: Run, answer: TurnAnswer, failure: unknown): Promise<boolean> {
    if (!run.owns()) return false;
    repairs.resetRepairs(run.host.keys().repairs);
    // A task that was cut or has failed is resumed by the watches.
    if (!answer.ok || answer.aborted) return false;
    const goesOn = keepBroken(run, answer, failure);
    await tellStored(run);
    return goesOn;
  }

  /** Applies the answer and closes the turn. True when the next task of the chat may begin. Never rejects. */
  async function conclude(run: Run, answer: TurnAnswer): Promise<boolean> {
    try {
      const ending = await (answer.ok ? replies.handle(run, answer) : failures.handle(run, answer));
      const goesOn = ending !== 'over' && (await close(run, answer));
      if (ending === 'stored') leftTurns.stored(run.reqId);
      else void attemptAsync(() => tellStoredApart(run));
      return goesOn;
    } catch (failure) {
      ports.logError('[turno]', failure);
      return (await attemptAsync(() => endBroken(run, answer, failure))) === true;
    }
  }

  /** Gives a steer that came too late for the turn's agent a turn of its own. */
  function runSteered(run: Run): void {
    const { host, reqId } = run;
    const { panel } = host;
    const isSteered = panel._steerAfter === reqId || panel._steerReq === reqId;
    const isDone = panel._steerHandled === reqId || panel._corteDeTarjetaReq === reqId;
    for (const field of ['_steerAfter', '_steerReq', '_steerHandled'] as const) {
      if (panel[field] === reqId) panel[field] = false;
    }
    if (panel._corteDeTarjetaReq === reqId) panel._corteDeTarjetaReq = null;
    if (!isSteered || isDone || !hasPanel(run) || stops.isUserStopped(host)) return;
    // Below the reply, which would count as the steer's answer should this turn have to wait, or its page end.
    host.history().push({ role: 'user', _hidden: true, content: CAME_LATE });
    void host.save();
    runs.start(host, { automatic: true });
  }

  /** Sees to the answer, frees the panel, and lets the queue go on. */
  async function finalize(run: Run, answer: TurnAnswer): Promise<void> {
    const { host, reqId, chatKey } = run;
    const { panel } = host;
    const { _convFinalizing } = chats;
    const token = { reqId };
    Object.assign(panel, { _finalizing: true, _finalizingToken: token });
    showIdle(run);
    run.silentRestart = Boolean(panel._silentRestart);
    panel._silentRestart = false;
    _postTurn++;
    const concluded = conclude(run, answer);
    if (chatKey) _convFinalizing.set(chatKey, concluded);

    const goesOn = await concluded;
    _postTurn--;
    if (panel._finalizingToken === token) Object.assign(panel, { _finalizing: false, _finalizingToken: null });
    if (chatKey && _convFinalizing.get(chatKey) === concluded) _convFinalizing.delete(chatKey);
    for (const step of run.afterwards) attempt(step);
    attempt(() => runSteered(run));
    attempt(() => board.refreshKbAgentPills());
    attempt(() => ports.turnOver?.(host));
    if (goesOn && hasPanel(run)) void queue.panelDrainOne(host);
  }

  return { finalize, finalizing: () => _postTurn };
}
