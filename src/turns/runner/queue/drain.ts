// The next task of an idle chat. One message for each turn, and never over unfinished work.
import { attemptAsync } from '../../../base/answer.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { esperaPropia, lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { waitsForUser } from '../../../outcome/relays.ts';
import { cardFinder } from '../../../outcome/tasks/cards.ts';
import { isOfAnotherRun } from '../../../outcome/tasks/holds.ts';
import { waits } from '../../waits.ts';
import { renewBudget } from '../budget.ts';
import { isCut, isIdle } from '../chat-state.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { CHAIN_ENDED } from '../stops/index.ts';
import { discardEntry } from './leaving.ts';
import { endsOnFailure, tellHeld } from './order.ts';

/** After so many tries, a chat whose store keeps failing tries again more seldom. */
const QUICK_RETRIES = 60;

export function createDrain(
  { api, clock, board, cards, cardLines }: RunnerPorts,
  { queue, runs, stops, tasks }: Parts,
) {
  /** A task that failed ends the row: the next one may count on it. */
  const hasMoreToContinue = (host: ChatHost) =>
    tasks.sigueTieneMas(host.history(), host.panel._turnTaskUsers) && !endsOnFailure(host.history());

  /** The messages of which the chat has told that they wait for the user. */
  const told = new WeakSet<ChatMessage>();

  function tellWaiting(host: ChatHost): void {
    const untold = host.panel.queue.filter(({ msg }) => !told.has(msg));
    for (const { msg } of untold) told.add(msg);
    if (untold.length > 0) host.showStopLine(CHAIN_ENDED);
  }

  function isFree(host: ChatHost): boolean {
    const hasWork = host.panel.queue.length > 0 || hasMoreToContinue(host);
    if (!host.isCurrent() || host.panel._leaving || !isIdle(host) || !hasWork) return false;
    if (stops.isUserStopped(host)) return false;
    const isWaiting = esperaPropia(host.panel) && lastIsUnanswered(host.history());
    return !isWaiting && !isCut(host, { tasks });
  }

  function waitsForLine(host: ChatHost): boolean {
    const { queue: key } = host.keys();
    if (key && host.panel._lineaEspera === key) return true;
    const owed = board.cards().filter((card) => card.lineaRevisarPendiente && !card._lineaNoBloquea);
    return owed.some((card) => host.isAgentOf(card) && cards.kbEnRevision(card));
  }

  async function lineIsSaved({ panel }: ChatHost): Promise<void> {
    const { _lineaEnVuelo: line } = panel;
    await attemptAsync(() => line);
    if (panel._lineaEnVuelo === line) panel._lineaEnVuelo = null;
  }

  /** Looks at the queue again later, once for each chat, however many ask. */
  function drainLater(host: ChatHost, ms: number): void {
    const { panel } = host;
    panel._queueDrainTimer?.();
    panel._queueDrainTimer = clock.after(ms, () => {
      panel._queueDrainTimer = null;
      void panelDrainOne(host);
    });
  }

  function tryAgain(host: ChatHost): void {
    const { panel } = host;
    if (panel.queue.length === 0) return;
    panel._reintentosCola = (panel._reintentosCola ?? 0) + 1;
    drainLater(host, panel._reintentosCola <= QUICK_RETRIES ? waits.queueRetry : waits.slowQueueRetry);
  }

  /**
   * Drops the tasks of cards that the user has deleted since, or played again, so that later messages have the same
   * tasks.
   */
  function dropReplaced(host: ChatHost): void {
    const cardOf = cardFinder(board);
    for (const entry of host.panel.queue) {
      const { kbCard } = entry.msg;
      if (!kbCard || host.history().includes(entry.msg)) continue;
      const card = cardOf(kbCard);
      if (card ? isOfAnotherRun(entry.msg, card) : board.kbBorrada(kbCard)) discardEntry(host, entry, api);
    }
  }

  async function startHead(host: ChatHost): Promise<boolean> {
    const { panel } = host;
    const history = host.history();
    const commit = await queue.panelQueueCommitToHistory(host, true);
    // By now the panel may be closed or have another chat.
    if (!host.isCurrent() || host.history() !== history) return false;
    const isStopped = stops.isUserStopped(host);
    if (!commit.ok) {
      if (commit.conflict) return false;
      // What the user steered meanwhile found the chat occupied, and nobody else starts it.
      if (isIdle(host) && !isStopped && isCut(host, { tasks })) runs.start(host, { automatic: true });
      else if (!commit.stopped) tryAgain(host);
      else if (!isStopped) drainLater(host, 0);
      return false;
    }
    panel._reintentosCola = 0;
    if (panel.busy || isStopped) return false;
    if (commit.added === 0) return panelDrainOne(host);
    if (commit.isUsersTask) renewBudget(host);
    runs.start(host, { automatic: commit.automaticOnly });
    // Refused while all that is left waits on the user. What stands behind it may still begin.
    return panel.busy || panelDrainOne(host);
  }

  async function panelDrainOne(host: ChatHost): Promise<boolean> {
    if (!isFree(host)) return false;
    if (host.panel._lineaEnVuelo) {
      await lineIsSaved(host);
      return panelDrainOne(host);
    }
    if (waitsForLine(host)) {
      // Then the queue goes on.
      cardLines.kbLineasPendientes(host);
      return false;
    }
    if (!hasMoreToContinue(host)) {
      dropReplaced(host);
      // The task of a card that was stopped is over, and holds nothing back.
      if (endsOnFailure(host.history())) tasks.sueltaTarjetas(host);
      if (waitsForUser(host)) tellWaiting(host);
      else if (!tellHeld(host, { tasks })) return startHead(host);
      return false;
    }
    host.history().push(tasks.sigueSiguiente(host.history()));
    void host.save();
    runs.start(host, { automatic: true });
    return true;
  }

  return { panelDrainOne };
}
