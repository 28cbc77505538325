// ▶: cards start anew, and reach their agents one after another.
import { attempt } from '../../base/answer.ts';
import { randomBase36 } from '../../base/ids.ts';
import { kbColEnProceso } from '../../board/live/columns.ts';
import { kbCardAnywhere, kbRealBoardOf } from '../../board/live/general.ts';
import { putOnTop } from '../../board/live/order.ts';
import { kbTeEspera } from '../../board/live/phase.ts';
import type { BoardDocument, KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { isUsers } from '../../outcome/tasks/answers.ts';
import { sortWaiting } from '../../turns/runner/queue/order.ts';
import { t } from '../../ui/strings.ts';
import type { CardParts, Play } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import { forgetCard, renewGroup, type WatchState } from '../watch-state.ts';
import { createAttempts } from './attempts.ts';
import { createDeliverers } from './deliverers.ts';
import { createDeliveryQueue } from './queue.ts';
import { isNext, withdraw } from './withdraw.ts';

const EXECUTION_LENGTH = 11;

const LEFT_BEHIND = [
  'paradaPorTi',
  'paraRevisarAqui',
  'aparcadaEn',
  'revisarMotivo',
  'waitingForUser',
  'completionProgress',
  'completionReceipt',
  'reviewParked',
] as const satisfies (keyof KanbanCard)[];

/** Names a new run of a card, by which all that belongs to an earlier one is known. */
const newExecution = () => randomBase36(EXECUTION_LENGTH);

/**
 * Starts the card anew, at the top of "En proceso": nothing that its earlier runs spent, waited for or left behind counts
 * any more.
 */
export function beginRun(document: BoardDocument, card: KanbanCard, now: number): void {
  Object.assign(card, {
    runState: 'running',
    runReqId: null,
    restCount: 0,
    nudgeAfter: 0,
    nudgeCount: 0,
    verifyCount: 0,
    cierreCount: 0,
    noAutoRecover: false,
    updatedAt: now,
  } satisfies Partial<KanbanCard>);
  for (const field of LEFT_BEHIND) delete card[field];
  // What was delivered while the card was parked can be read nowhere else.
  if (!card.doneAnswer?.aparcada) delete card.doneAnswer;
  const board = kbRealBoardOf(document, card.id);
  const progress = board && kbColEnProceso(board);
  if (progress) putOnTop(board, progress.id, card);
}

/** Has the watchdog look at the card as for the first time. It may open the card's workspace at once. */
function forgetRun(state: WatchState, card: KanbanCard, { spaces }: Pick<CardPorts, 'spaces'>): void {
  forgetCard(state, card);
  const home = spaces.list().find(({ panels }) => panels.includes(card.agentConvId));
  if (!home) return;
  state._kbEsperaIntento.delete(home.id);
  state._kbAutoOpened.delete(home.id);
}

export function createPlay(ports: CardPorts, parts: CardParts): Play {
  const { board, chats, clock, kbRespAbiertas, live, runner, toast } = ports;
  const { state } = parts;
  const attempts = createAttempts(ports);
  const queue = createDeliveryQueue(ports, attempts, createDeliverers(ports, attempts));

  const isComing = (card: KanbanCard, hosts: readonly ChatHost[]) => hosts.some((host) => isNext(host, card, board));

  /**
   * Whether the user's answer to the card waits until its agent has time. It takes the card up where that stopped. One
   * that waits for the user himself, such as in a stopped chat, starts nothing.
   */
  const isAnswered = (card: KanbanCard, hosts: readonly ChatHost[]) =>
    kbTeEspera(card) &&
    hosts.some(
      (host) =>
        host.isAgentOf(card) &&
        !runner.stops.isUserStopped(host) &&
        sortWaiting(host.panel.queue, host.history()).next.some(
          ({ msg }) =>
            isUsers(msg) && (msg._answersCard ?? card.id) === card.id && (msg.ts ?? 0) > (card.aparcadaEn ?? 0),
        ),
    );

  /** Whether ▶ starts the card. It undoes a stop by the user, but never sets a second turn on what is worked on. */
  const isFree = (card: KanbanCard, hosts: readonly ChatHost[]) =>
    card.paradaPorTi || !(parts.owners.kbCardWorking(card) || isComing(card, hosts) || isAnswered(card, hosts));

  return {
    kbRunCards(cards, { unpark = false } = {}) {
      const ids = new Set(cards.map(({ id }) => id));
      const known = [...ids].flatMap((id) => kbCardAnywhere(live.KB, id) ?? []);
      const wanted = known.filter(({ id }) => unpark || attempt(() => board.kbAparcadaId(id)) === false);
      const hosts = chats.all();
      const played = parts.owners.inOnePass(() => wanted.filter((card) => isFree(card, hosts)));
      if (played.length < wanted.length) toast(t('kbAlreadyWorking'));
      else if (played.length === 0) toast(t('kbNoCards'));
      if (played.length === 0) return;

      for (const card of played) {
        // Its former task would be done beside the new one.
        for (const host of hosts) attempt(() => withdraw(host, card, ports));
        beginRun(live.KB, card, clock.now());
        // Of an agent that was deleted, the card keeps only the workspace.
        if (parts.owners.kbIsZuvRouted(card)) Object.assign(card, { agentConvId: '', agentTitle: '' });
        forgetRun(state, card, ports);
        kbRespAbiertas.delete(card.id);
      }
      // One that was stopped just as its chat took it up goes on there, in the run that its task names.
      const fresh = played.filter((card) => !isComing(card, hosts));
      for (const card of fresh) card.executionId = newExecution();
      if (played.some(parts.owners.kbIsZuvRouted)) renewGroup(state, ports.storage);
      board.save();
      board.repaint();
      runner.newcomers.beginCards(played.map(({ id }) => id));
      queue.add(fresh);
    },

    start: queue.start,
    isDelivering: queue.isDelivering,
    deliver(card) {
      if (!queue.isDelivering(card)) queue.add([card], { isUnseen: true });
    },
  };
}
