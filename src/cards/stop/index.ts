// The user stops a card, and no more than that.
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

/** For an agent that goes on with other cards of the same order, in this turn or in the next one. */
const leaveCard = ({ id }: KanbanCard): ChatMessage => ({
  role: 'user',
  _hidden: true,
  content: `[The user has stopped the board card [${id}]. Do no more work on it, and go on with the rest.]`,
});

export function createCardStops(ports: CardPorts, parts: CardParts): CardStops {
  const { abort, board, chats, clock, runner, toast } = ports;
  const otherWorkOf = createOtherWork(ports, parts);

  /** The abort comes first: whatever the disk does, the agent must not go on. */
  function cut(host: ChatHost, { reason, stopsChat, cutsOthers }: Cut): void {
    const { panel } = host;
    panel._corteDeTarjetaReq = panel.reqId;
    abort(panel.reqId ?? '', reason);
    host.setPendingContinuation(null);
    if (stopsChat) void attemptAsync(() => runner.stops.markUserStoppedDurably(host));
    if (cutsOthers) toast(t('kbStopCutOthers'));
  }

  /** `stopped`: the ids of all cards that the same gesture stops. */
  function leaveTurn(card: KanbanCard, stopped: ReadonlySet<string>, isForced: boolean): void {
    const { kbTurnoDeTarjeta } = parts.owners;
    // One that some other message has moved is never cut for a card.
    const driver = kbTurnoDeTarjeta(card, { conduce: true });
    const host = driver ?? kbTurnoDeTarjeta(card, { cerrando: true });
    if (!host) return;
    const { panel } = host;
    runner.tasks.sueltaTarjetas(host);

    // Another card of the same gesture may have cut it.
    if (panel._corteDeTarjetaReq !== panel.reqId) {
      const step = driver && decideCut({ isForced, ...otherWorkOf(driver, stopped) });
      if (step) cut(driver, step);
      else {
        toast(t('kbStopAfterTurn'));
        if (panel.busy) host.history().push(leaveCard(card));
      }
    }
    void host.save();
  }

  /** Nothing pushes the chat on with the card. */
  function endPlan(host: ChatHost, { id }: KanbanCard): void {
    const plan = host.plan();
    if (!PLAN_LARGO.enMarcha(plan) || plan.cardId !== id) return;
    host.setPlan(PLAN_LARGO.cierra(plan));
    void host.save();
  }

  function isInOpenTask(host: ChatHost, { id }: KanbanCard): boolean {
    if (!hasOpenTask(host)) return false;
    const open = host.history().filter(({ role, _taskPending }) => role === 'user' && _taskPending !== false);
    return runner.tasks.taskCardIds(open, true, true).includes(id);
  }

  /** What waits to go on with the card, after a limit or a failure, ends too, or goes on without it. */
  function endWaits(card: KanbanCard): void {
    const host = chats.all().find((chat) => chat.isAgentOf(card));
    if (!host || !isIdle(host)) return;
    const isAsked = isInOpenTask(host, card);
    if (runner.stops.soloQuedanParadas(host) || !isAsked) return;
    host.history().push(leaveCard(card));
    void host.save();
  }

  const stops: CardStops = {
    kbCardsGone(cards) {
      const tambien = cards.map(({ id }) => id);
      for (const card of cards) stops.kbStopCard(card, { tambien });
    },

    kbStopCard(card, { forzarCorte = false, tambien = [] } = {}) {
      const { state } = parts;
      Object.assign(card, { runState: 'idle', updatedAt: clock.now(), paradaPorTi: true });
      attempt(() => leaveTurn(card, new Set([card.id, ...tambien]), forzarCorte));
      card.runReqId = null;
      forgetCard(state, card);
      if (attempt(() => parts.owners.kbIsZuvRouted(card))) kbResetZuvNudge(state);
      for (const host of chats.all()) {
        attempt(() => endPlan(host, card));
        attempt(() => withdraw(host, card, ports));
      }
      attempt(() => endWaits(card));
      attempt(() => board.save());
      attempt(() => board.repaint());
    },
  };
  return stops;
}
