// The user stops or deletes a card, and its agent does no more for it. Whatever else that agent has to do goes on.
import { attempt, attemptAsync } from '../../base/answer.ts';
import type { KanbanCard } from '../../board/records.ts';
import { DELETED_CARD, MOVED_CARD, STOPPED_CARD } from '../../chat/endings.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import { hasOpenTask, isIdle } from '../../turns/runner/chat-state.ts';
import { t } from '../../ui/strings.ts';
import { kbEncargoEnCola } from '../owners/queued.ts';
import type { CardParts, CardStops } from '../parts.ts';
import { withdraw } from '../play/withdraw.ts';
import type { CardPorts } from '../ports.ts';
import { forgetCard, kbResetZuvNudge } from '../watch-state.ts';

// One turn is one process: whoever cuts it for a card cuts all that it works on.

interface StopFacts {
  /** The card was dragged out of "En proceso". */
  isForced: boolean;
  /** The card is no longer on the board. */
  isGone: boolean;
  /** The turn also works on a card that goes on. */
  hasSibling: boolean;
  /** The chat has more to do, in this turn or after it. */
  hasMore: boolean;
}

interface Cut {
  reason: string;
  /** Nothing automatic may start the chat again. */
  stopsChat: boolean;
  /** The user did not ask for all that it ends. */
  cutsOthers: boolean;
}

/** Null: the turn goes on without the card. */
export function decideCut({ isForced, isGone, hasSibling, hasMore }: StopFacts): Cut | null {
  if (isForced) return { reason: MOVED_CARD, stopsChat: false, cutsOthers: hasSibling };
  if (hasSibling) return null;
  // Of a deleted card nothing is left that could start again, and other agents may go on writing to the chat.
  if (isGone) return { reason: DELETED_CARD, stopsChat: false, cutsOthers: false };
  return { reason: STOPPED_CARD, stopsChat: !hasMore, cutsOthers: false };
}

/** What a chat has to do beside the cards that the user stops. */
function createOtherWork({ board, runner }: CardPorts, parts: CardParts) {
  const { isNote, taskCardIds } = runner.tasks;

  /** Whether it is a task without a card, such as one that the card was sent into. */
  const isWithoutCard = (task: ChatMessage) =>
    Boolean(task._taskPending) && !isNote(task) && taskCardIds([task], true, true).length === 0;

  function hasSibling(host: ChatHost, others: readonly KanbanCard[]): boolean {
    const { kbCardWorking, kbTurnoDeTarjeta } = parts.owners;
    const isInTurn = (card: KanbanCard) =>
      kbCardWorking(card) && kbTurnoDeTarjeta(card, { cerrando: true })?.panel === host.panel;
    return Boolean(host.panel._turnTaskUsers?.some(isWithoutCard)) || others.some(isInTurn);
  }

  /** One that is on its way to the chat has left no message there yet. */
  const hasCard = (host: ChatHost, others: readonly KanbanCard[]) =>
    others.some((card) => card.runState === 'running' && host.isAgentOf(card));

  function hasTask(host: ChatHost, stopped: ReadonlySet<string>): boolean {
    return host.history().some((task) => {
      if (task.role !== 'user' || !task._taskPending || task._taskStopped || isNote(task)) return false;
      const ids = taskCardIds([task], true, true);
      return ids.length === 0 || ids.some((id) => !stopped.has(id));
    });
  }

  function hasMessage(host: ChatHost, stopped: ReadonlySet<string>): boolean {
    const waiting = host.panel.queue.filter(({ msg }) => !host.history().includes(msg));
    return waiting.some(({ msg }) => ![...stopped].some((id) => kbEncargoEnCola(board, msg, id) === 'sola'));
  }

  return function otherWorkOf(host: ChatHost, stopped: ReadonlySet<string>): Pick<StopFacts, 'hasSibling' | 'hasMore'> {
    const others = board.cards().filter(({ id, paradaPorTi }) => !stopped.has(id) && !paradaPorTi);
    return parts.owners.inOnePass(() => ({
      // In doubt the agent stops.
      hasSibling: attempt(() => hasSibling(host, others)) ?? false,
      hasMore: attempt(() => hasCard(host, others) || hasTask(host, stopped) || hasMessage(host, stopped)) ?? false,
    }));
  };
}

interface Stop {
  /** The ids of all cards that the same gesture stops. */
  stopped: ReadonlySet<string>;
  /** Its turn ends now, whatever else that carries. */
  isForced: boolean;
  /** The card was deleted, so the board lacks it already. */
  isGone: boolean;
}

/** For an agent that goes on with other cards of the same task, in this turn or in the next one. */
const leaveCard = ({ id }: KanbanCard, { isGone }: Stop): ChatMessage => ({
  role: 'user',
  _hidden: true,
  content: `[The user has ${isGone ? 'deleted' : 'stopped'} the board card [${id}]. Do no more work on it, and go on with the rest.]`,
});

export function createCardStops(ports: CardPorts, parts: CardParts): CardStops {
  const { abort, board, chats, clock, runner, toast } = ports;
  const otherWorkOf = createOtherWork(ports, parts);

  /** The abort comes first: whatever the disk does, the agent must not go on. */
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

  /** Nothing pushes the chat on with one of these cards. */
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

  /** What waits to go on with these cards, after a limit or a failure, ends too, or goes on without them. */
  function endWaits(host: ChatHost, cards: readonly KanbanCard[], stop: Stop): void {
    if (!isIdle(host)) return;
    const open = openCardIds(host);
    if (runner.stops.soloQuedanParadas(host)) return;
    const asked = cards.filter(({ id }) => open.includes(id));
    host.history().push(...asked.map((card) => leaveCard(card, stop)));
    if (asked.length > 0) void host.save();
  }

  /** Wherever their tasks run or wait: in a turn, in a queue, for tokens, for the connection or for another try. */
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
    /** What is still on its way to an agent is not sent, and a chat that is not open drops the task when it is. */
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
