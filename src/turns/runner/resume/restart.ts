// A chat that was at work when the application ended goes on as soon as it is open again.
import { attempt } from '../../../base/answer.ts';
import { DAY, MINUTE } from '../../../base/durations.ts';
import { APP_NAME } from '../../../base/product.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { esperaPropia, lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { MAX_REPAIR_ATTEMPTS } from '../../../outcome/repairs.ts';
import { isOfAnotherRun } from '../../../outcome/tasks/holds.ts';
import { isVisible } from '../../../outcome/tasks/kinds.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import { waits } from '../../waits.ts';
import { hasWorkLeft, isIdle } from '../chat-state.ts';
import type { Parts, Resume } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { continuationRepairNote } from '../replies/repair-notes.ts';
import { restartErrorAt } from './errors.ts';
import { createCardRevival } from './revived-cards.ts';

/** How long the page takes an interrupted chat for one that its own start has cut. */
const START_LASTS = 1.5 * MINUTE;
/** How often a cut reply is tried again while its chat is occupied. */
const CONTINUATION_TRIES = 40;

const CUT_BY_RESTART =
  `[${APP_NAME} was RESTARTED while this task was running — the previous error was only the interruption, not a real ` +
  'result. CONTINUE the task now, exactly where it left off: check what was already completed and do NOT redo it; ' +
  'finish the remaining work.]';

/** The longest limit is a week's. A task that has waited for longer is one of the past. */
const LIMIT_LASTS = 8 * DAY;

export function createRestart(
  ports: RunnerPorts,
  { leftTurns, newcomers, outcome, repairs, runs, stops, tasks, web }: Parts,
): Pick<Resume, 'maybeResume' | 'resumeOpened'> {
  const { board, clock } = ports;
  const kbReviveCardsOnResume = createCardRevival(ports, { tasks });
  const pageStartedAt = clock.now();

  /** Does something later, if the panel still has the same chat. `run` looks at everything anew. */
  function later(host: ChatHost, ms: number, run: () => void): void {
    const { turn: chat } = host.keys();
    clock.after(ms, () => host.isCurrent() && host.keys().turn === chat && run());
  }

  /** Drops an error that was only the interruption. Its task is unanswered then. */
  function dropRestartError(host: ChatHost): void {
    const history = host.history();
    const at = restartErrorAt(history);
    const [error] = at < 0 ? [] : history.splice(at, 1);
    if (!error) return;
    host.undraw(error);
    history.push({ role: 'user', content: CUT_BY_RESTART, _system: true });
    void host.save();
  }

  function resumeTask(host: ChatHost): void {
    later(host, waits.resumeAfterLoad, () => {
      if (!isIdle(host) || esperaPropia(host.panel) || !lastIsUnanswered(host.history())) return;
      if (!stops.autoTurnAllowed(host)) return;
      kbReviveCardsOnResume(host);
      runs.start(host, { automatic: true });
    });
  }

  /** Has a cut reply go on. The try counts only when the turn begins. */
  function continueReply(host: ChatHost, ms: number, tries: number): void {
    later(host, ms, () => {
      const pending = host.pendingContinuation();
      if (!pending) return;
      if (!isIdle(host)) {
        if (tries > 0) continueReply(host, waits.continuationRetry, tries - 1);
        return;
      }
      if (!stops.autoTurnAllowed(host)) return;
      repairs.bumpRepairs(host.keys().repairs);
      host.panel._contDirs = pending.dirs;
      host.history().push({
        role: 'user',
        content: continuationRepairNote(pending.acts),
        _system: true,
        _verifier: true,
      });
      runs.start(host, { automatic: true });
    });
  }

  /** True when nothing is left to ask: a turn of the chat is still there, or nothing may go on. */
  function isSettled(host: ChatHost): boolean {
    if (newcomers.mustRest(host)) return true;
    attempt(() => outcome.finishDelivery(host));
    // A turn whose agent still works, or has ended meanwhile, is not run again, also while it cannot be taken up.
    if (leftTurns.takeUp(host) || leftTurns.isWaiting(host.keys().turn ?? '')) return true;
    if (web.webExecutionBlocked() || tasks.taskWaitOnly(host)) return true;
    if (!stops.isUserStopped(host)) return false;
    stops.rest(host);
    return true;
  }

  function maybeResume(host: ChatHost, isAtStart = clock.now() - pageStartedAt < START_LASTS): void {
    if (isSettled(host)) return;
    const { panel } = host;
    const keys = host.keys();
    const chat = keys.turn;
    if (panel._resumedConv !== chat) Object.assign(panel, { _resumed: false, _resumedFor: null, _resumedConv: chat });
    if (panel._resumed || panel.busy) return;
    if (isAtStart) dropRestartError(host);

    if (lastIsUnanswered(host.history())) {
      panel._resumed = true;
      resumeTask(host);
    } else if (host.pendingContinuation() && repairs.getRepairs(keys.repairs) < MAX_REPAIR_ATTEMPTS) {
      panel._resumed = true;
      continueReply(host, waits.resumeAfterLoad, CONTINUATION_TRIES);
    } else if (PLAN_LARGO.enMarcha(host.plan()) && panel._resumedFor !== chat) {
      panel._resumedFor = chat;
      outcome.continuaTareaLarga(host, true);
    }
  }

  /** The chat was closed while its task waited for a limit to lift. */
  function waitedForLimit(host: ChatHost): boolean {
    const asked = host.history().findLast(isVisible)?.ts ?? 0;
    return host.state() === 'waiting' && clock.now() - asked < LIMIT_LASTS;
  }

  /**
   * A card that is at work has brought its task here: an earlier page came no further. One that was played again brings
   * another.
   */
  function isOfCardAtWork(host: ChatHost): boolean {
    const history = host.history();
    const left = tasks.tarjetasDeLoCortado(history);
    const task = history.findLast(isVisible);
    return board
      .cards()
      .some((card) => card.runState === 'running' && left.includes(card.id) && !(task && isOfAnotherRun(task, card)));
  }

  return {
    maybeResume,
    resumeOpened(host) {
      if (isSettled(host) || host.panel.busy) return;
      // The next start finds this chat among the open ones, and would take its old failure for one that it has cut.
      const error = host.history()[restartErrorAt(host.history())];
      if (error) {
        error._lasting = true;
        void host.saveProven({ webCheckpoint: true });
      }
      if (!hasWorkLeft(host, { tasks })) return;
      if (waitedForLimit(host) || isOfCardAtWork(host)) maybeResume(host, false);
      else stops.rest(host);
    },
  };
}
