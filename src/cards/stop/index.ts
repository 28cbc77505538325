// The user stops or deletes a card, and its agent does no more for it. Whatever else that agent has to do goes on.
import { attempt, attemptAsync } from '../../base/answer.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import { hasOpenTask, isIdle } from '../../turns/runner/chat-state.ts';
import { t } from '../../ui/strings.ts';
import type { CardParts, CardStops } from '../parts.ts';
import { withdraw } from '../play/withdraw.ts';
import type { CardPorts } from '../ports.ts';
import { forgetCard, kbResetZuvNudge } from '../watch-state.ts';
import { type Cut, decideCut } from './decide.ts';
import { createOtherWork } from './other-work.ts';

interface Stop {
  /** The ids of all cards that the same gesture stops. */
  stopped: ReadonlySet<string>;
  /** The card's turn ends now, whatever else it carries. */
  isForced: boolean;
  /** The card was deleted, so the board lacks it already. */
  isGone: boolean;
}

/** Of a deleted card its user may still want some of the work in the chat. */
const UNLESS_ASKED = ' than he asks for anew (a mere “go on” is not for it)';

/** Tells an agent to leave the card that goes on with others of the same task, in this turn or in the next one. */
const leaveCard = ({ id }: KanbanCard, { isGone }: Stop): ChatMessage => ({
  role: 'user',
  _hidden: true,
  content: `[The user has ${isGone ? 'deleted' : 'stopped'} the board card [${id}]. Do no more work on it${isGone ? UNLESS_ASKED : ''}, and go on with the rest.]`,
});

export function createCardStops(ports: CardPorts, parts: CardParts): CardStops {
  const { abort, board, chats, clock, runner, toast } = ports;
  const otherWorkOf = createOtherWork(ports, parts);

  /** Cuts the chat's turn. The abort comes first: whatever the disk does, the agent must not go on. */
  function cut(host: ChatHost, { reason, stopsChat, cutsOthers }: Cut): void {
    const { panel } = host;
    Object.assign(panel, { _corteDeTarjetaReq: panel.reqId, _cardStopReason: reason });
    abort(panel.reqId ?? '', reason);
    host.setPendingContinuation(null);
    if (stopsChat) void attemptAsync(() => runner.stops.markUserStoppedDurably(host));
    if (cutsOthers) toast(t('kbStopCutOthers'));
  }

  function leaveTurn(card: KanbanCard, stop: Stop): void {
    const { kbTurnoDeTarjeta } = parts.owners;
    // One that some other message has moved is never cut for a card.
    const driver = kbTurnoDeTarjeta(card, { conduce: true });
    const host = driver ?? kbTurnoDeTarjeta(card, { cerrando: true });
    if (!host) return;
    const { panel } = host;
    runner.tasks.sueltaTarjetas(host);

    // Another card of the same gesture may have cut it.
    if (panel._corteDeTarjetaReq !== panel.reqId) {
      const step = driver && decideCut({ ...stop, ...otherWorkOf(driver, stop.stopped) });
      if (step) cut(driver, step);
      else {
        toast(t(stop.isGone ? 'kbGoneAfterTurn' : 'kbStopAfterTurn'));
        if (panel.busy) host.history().push(leaveCard(card, stop));
      }
    }
    void host.save();
  }

  /** Ends the chat's long plan when it is that of one of these cards: nothing pushes the chat on with them. */
  function endPlan(host: ChatHost, cardIds: ReadonlySet<string>): void {
    const plan = host.plan();
    if (!PLAN_LARGO.enMarcha(plan) || !cardIds.has(plan.cardId ?? '')) return;
    host.setPlan(PLAN_LARGO.cierra(plan));
    void host.save();
  }

  function openCardIds(host: ChatHost): readonly string[] {
    if (!hasOpenTask(host)) return [];
    const open = host.history().filter(({ role, _taskPending }) => role === 'user' && _taskPending !== false);
    return runner.tasks.taskCardIds(open, true, true);
  }

  /** Ends what waits to go on with these cards, after a limit or a failure, or has it go on without them. */
  function endWaits(host: ChatHost, cards: readonly KanbanCard[], stop: Stop): void {
    if (!isIdle(host)) return;
    const open = openCardIds(host);
    if (runner.stops.soloQuedanParadas(host)) return;
    const asked = cards.filter(({ id }) => open.includes(id));
    host.history().push(...asked.map((card) => leaveCard(card, stop)));
    if (asked.length > 0) void host.save();
  }

  /**
   * Ends the work on these cards wherever it runs or waits: in a turn, in a queue, for tokens, for the connection or
   * for another try.
   */
  function endWork(cards: readonly KanbanCard[], stop: Stop): void {
    const { owners, state } = parts;
    const cardIds = new Set(cards.map(({ id }) => id));
    const isInTurn = (card: KanbanCard) => owners.kbTurnoDeTarjeta(card, { cerrando: true });
    for (const card of owners.inOnePass(() => cards.filter(isInTurn))) attempt(() => leaveTurn(card, stop));
    for (const card of cards) forgetCard(state, card);
    if (owners.inOnePass(() => cards.some(owners.kbIsZuvRouted))) kbResetZuvNudge(state);
    const hosts = chats.all();
    for (const host of hosts) {
      attempt(() => endPlan(host, cardIds));
      if (host.panel.queue.length > 0) for (const card of cards) attempt(() => withdraw(host, card, ports));
    }
    const agents = owners.inOnePass(() => cards.map((card) => hosts.find((host) => host.isAgentOf(card))));
    for (const host of new Set(agents)) {
      const own = cards.filter((_card, at) => agents[at] === host);
      if (host) attempt(() => endWaits(host, own, stop));
    }
  }

  return {
    /**
     * Ends the work on deleted cards. What is still on its way to an agent is not sent, and a chat that is not open
     * drops the task when it is.
     */
    kbCardsGone(cards) {
      endWork(cards, { stopped: new Set(cards.map(({ id }) => id)), isForced: false, isGone: true });
    },

    kbStopCard(card, { forzarCorte = false, tambien = [] } = {}) {
      Object.assign(card, { runState: 'idle', updatedAt: clock.now(), paradaPorTi: true });
      endWork([card], { stopped: new Set([card.id, ...tambien]), isForced: forzarCorte, isGone: false });
      card.runReqId = null;
      attempt(() => board.save());
      attempt(() => board.repaint());
    },
  };
}
