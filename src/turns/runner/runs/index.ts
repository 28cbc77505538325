// A turn runs once, from its start to its stored end, in whatever chat: one road for new turns and for those that an
// earlier page left behind.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { readStored } from '../../../base/storage.ts';
import type { LiveChat } from '../../../conversations/live/chat.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { isAnswer } from '../../../conversations/message-kinds.ts';
import { checkpointKey } from '../../../conversations/record/sent.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { isHeld, isVisible } from '../../../outcome/tasks/kinds.ts';
import type { LeftTurn, RanTurn, TurnAnswer } from '../../records.ts';
import { noteDone } from '../failures/notes.ts';
import type { Parts, Runs } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { interruption } from '../replies/cut.ts';
import { createCardRevival } from '../resume/revived-cards.ts';
import { createBeginning } from './begin.ts';
import { createFinalization } from './finalization.ts';
import { brokenOff, createRequests, stoppedBefore } from './request.ts';
import { hasPanel, isLatest, type Run, showIdle } from './run.ts';

const NOT_BEGUN = '⚠ No se pudo empezar este turno. Reenvía o pulsa ▶ para intentarlo de nuevo.';

/**
 * Whether the chat holds the turn's end. The page may have gone between its save and the word of that to the engine.
 */
function isEndStored(history: readonly ChatMessage[], { reqId, startedAt }: LeftTurn): boolean {
  // The clock may have gone back since the turn began.
  const isLater = ({ ts = 0, _completionDelivery }: ChatMessage) =>
    ts > startedAt || _completionDelivery?.requestId === reqId;
  return history.some(
    (message) =>
      isAnswer(message) &&
      isLater(message) &&
      // Stored before the reply does anything, so its end is still to come.
      !message._directiveIntent,
  );
}

export function createRuns(ports: RunnerPorts, parts: Parts): Runs {
  const { failures, leftTurns, resume, stops, tasks, watches, web } = parts;
  const begin = createBeginning(ports, parts);
  const { send, receive } = createRequests(ports, parts);
  const { finalize, finalizing } = createFinalization(ports, parts);
  const reviveCards = createCardRevival(ports, parts);
  /** The turn that each chat began last, up to its stored end. */
  const carried = new WeakMap<LiveChat, Promise<void>>();
  let busyCount = 0;

  function countEnded(): void {
    busyCount = Math.max(0, busyCount - 1);
    ports.showWorking(busyCount > 0);
  }

  /** Drops the answer of a turn that has lost its panel. What the panel shows by now stays as it is. */
  function leave(run: Run): void {
    if (isLatest(run)) showIdle(run);
    leftTurns.stored(run.reqId);
  }

  /** Carries a turn from its request to its end. */
  async function carry(run: Run, answerOf: (run: Run) => Promise<TurnAnswer | null>): Promise<void> {
    busyCount++;
    ports.showWorking(true);
    const { host, reqId } = run;
    const answer = await answerOf(run).catch(brokenOff);
    attempt(() => host.clearProgress(reqId));
    if (watches.isSettled(reqId)) {
      leftTurns.stored(reqId);
      return;
    }
    countEnded();
    const isHere = hasPanel(run);
    if (answer && isHere) return finalize(run, answer);
    leave(run);
    // The engine knows nothing of the turn any more.
    if (isHere) resume.maybeResume(host);
  }

  function follow(run: Run, answerOf: Parameters<typeof carry>[1]): void {
    carried.set(run.host.panel, carry(run, answerOf));
  }

  function canBegin(host: ChatHost): boolean {
    const { busy, _leaving, _queueCommitting, _cargandoConv, _layoutConvId } = host.panel;
    return host.isCurrent() && !busy && !_leaving && !_queueCommitting && !_cargandoConv && !_layoutConvId;
  }

  /** Prepares a cut turn to run again: its agent goes on in its session, if that is still there. */
  function prepareRepeat(host: ChatHost, left: LeftTurn): void {
    attempt(() => reviveCards(host));
    noteDone(host.history(), left);
  }

  /** Ends a turn in a chat that its user had stopped before the application ended. Else nobody would know what it did. */
  function tellCut(host: ChatHost, { actions, reqId }: LeftTurn): void {
    if (lastIsUnanswered(host.history())) {
      const stopped = stoppedBefore();
      const effects: RanTurn = { ...stopped, actions, safeToReplay: false };
      // Without a known action it may have acted, but nobody can say so.
      failures.cierraTurnoConNota(host, effects, interruption(actions.length > 0 ? effects : stopped));
    }
    stops.rest(host);
    void attemptAsync(async () => (await host.saveProven({})) && leftTurns.stored(reqId));
  }

  /**
   * Whether all that is left waits on the user, after what he has just said. Few chats have such a task, and each
   * question about it reads a long one whole.
   */
  function waitsOnUser(host: ChatHost): boolean {
    if (!host.history().some(isHeld)) return false;
    tasks.resumeTaskWait(host);
    return tasks.taskWaitOnly(host);
  }

  return {
    start(host, { automatic }) {
      const { panel } = host;
      if (!canBegin(host) || web.webExecutionBlocked()) return;
      if (panel._hydrating) {
        // One of the user's own is not made automatic by another that comes meanwhile.
        panel._runAfterHydrate = { automatic: automatic && panel._runAfterHydrate?.automatic !== false };
        return;
      }
      try {
        if (waitsOnUser(host) || (automatic && stops.soloQuedanParadas(host))) return;
        follow(begin(host, automatic), send);
      } catch (failure) {
        // Else the chat would only seem to rest. What waits behind the task would fail too, so the caller also stops.
        failures.cierraTurnoConNota(host, {}, NOT_BEGUN);
        throw failure;
      }
    },

    takeUp(host, left) {
      if (!canBegin(host) || host.panel._hydrating) return false;
      // What the chat could not take waits in page storage, until the user acts.
      const isKeptAside = readStored(ports.storage, checkpointKey(left.convId)) !== null;
      if (left.state !== 'running' && (isKeptAside || isEndStored(host.history(), left))) {
        leftTurns.stored(left.reqId);
        return false;
      }
      const isCut = left.state === 'cut';
      if (isCut && stops.isUserStopped(host)) {
        tellCut(host, left);
        return false;
      }
      if (isCut && !stops.autoTurnAllowed(host, { counts: false })) return false;
      if (isCut && stops.soloQuedanParadas(host)) {
        leftTurns.stored(left.reqId);
        return false;
      }
      if (isCut) prepareRepeat(host, left);
      const { summary = '', models, waits } = left.progress ?? {};
      const run = begin(host, true, left);
      attempt(() => host.showNews({ summary, models, waits: left.state === 'running' ? waits : undefined }));
      // What the user has said since its request is asked after its reply, as a late steer is.
      const isNewer = left.askedAt && host.history().findLast(isVisible)?.ts !== left.askedAt;
      if (isNewer) host.panel._steerAfter = left.reqId;
      follow(run, isCut ? send : receive);
      return true;
    },

    async ended({ panel }) {
      for (let turn = carried.get(panel); turn; turn = carried.get(panel)) {
        await attemptAsync(() => turn);
        if (carried.get(panel) === turn) return;
      }
    },

    finalizing,
    countEnded,
  };
}
