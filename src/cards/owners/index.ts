// Who works on a card. The one answer for the board, for Play, for a stop and for the watchdog.
import { attempt } from '../../base/answer.ts';
import { MINUTE } from '../../base/durations.ts';
import { kbColEnProceso } from '../../board/live/columns.ts';
import { kbRealBoardOf } from '../../board/live/general.ts';
import { isListed } from '../../board/live/order.ts';
import { kbTeEspera } from '../../board/live/phase.ts';
import type { CardPhase, KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { mensajeQueConduce } from '../../outcome/tasks/kinds.ts';
import { isAsideOver } from '../../turns/runner/queue/aside.ts';
import type { OwnerQuestion, Owners } from '../parts.ts';
import type { CardPorts } from '../ports.ts';

/** Remembers answers for as long as nothing changes. */
function createPasses() {
  let answers: Map<string, unknown> | null = null;
  return {
    isOpen: () => answers !== null,

    /** Answers a question, which is looked into once within a pass; outside of one, each time. */
    once<T>(question: string, look: () => T): T {
      if (!answers) return look();
      if (!answers.has(question)) answers.set(question, look());
      return answers.get(question) as T;
    },

    /** Runs a pass. One inside another begins anew, since something may have changed by then. */
    inOnePass<T>(pass: () => T): T {
      const outer = answers;
      answers = new Map();
      try {
        return pass();
      } finally {
        answers = outer;
      }
    },
  };
}

/** The shortest rest that is shown as one. A shorter one looks like a place in the queue. */
const REST_SHOWN = 5 * MINUTE;

/**
 * Whether the chat's turn carries the card: the turn's request is the card's own, or the card was among its tasks when
 * it began.
 */
function carries({ panel }: ChatHost, card: KanbanCard): boolean {
  if (card.runReqId && card.runReqId === panel.reqId) return true;
  const frozen = panel._turnTaskCards?.get(card.id);
  return Boolean(frozen) && frozen?.requestId === panel.reqId;
}

export function createOwners({ board, chats, clock, isRunElsewhere, live: session, runner }: CardPorts): Owners {
  const { inOnePass, isOpen, once } = createPasses();

  function hasChat(convId: string): boolean {
    const index = chats.index();
    if (!index || !chats.isWhole()) return true;
    if (!isOpen()) return index.some(({ id }) => id === convId);
    return once('index', () => new Set(index.map(({ id }) => id))).has(convId);
  }

  const kbIsZuvRouted = ({ agentConvId }: Partial<KanbanCard>) => !agentConvId || !hasChat(agentConvId);

  const live = () => once('live', () => chats.all().filter(({ panel }) => !panel._disposed));

  /** The chats at work. They are few at any time, and most cards are answered by that alone. */
  const atWork = () => once('at work', () => live().filter(({ panel }) => panel.busy || panel._finalizing));

  /** Whoever has to work the card, at work or not. More than one only while a panel gives its chat to another. */
  function driversOf(card: KanbanCard): readonly ChatHost[] {
    const isManagers = kbIsZuvRouted(card);
    const manager = chats.manager()?.panel;
    return live().filter(({ panel }) => (isManagers ? panel === manager : panel.convId === card.agentConvId));
  }

  /** Whether the chat's turn answers the task of one of its cards, and was not moved by some other message. */
  function isOnCards(host: ChatHost, card: KanbanCard): boolean {
    // A nudge for it counts, whatever the user has asked in between.
    if (runner.tasks.tarjetasDeLoCortado(host.history()).includes(card.id)) return true;
    const message = mensajeQueConduce(host.history(), true);
    if (!message) return false;
    if (message._hidden && message._sigueTarjetas?.includes(card.id)) return true;
    // The cards that were stopped before it count, too.
    const owned = [...runner.tasks.taskCardIds([message], true), ...(message._retiredCardIds ?? [])];
    return owned.some((id) => id === card.id || host.panel._turnTaskCards?.get(id));
  }

  function kbTurnoDeTarjeta(card: KanbanCard, { cerrando = false, conduce = false }: OwnerQuestion = {}) {
    if (!atWork().some((host) => carries(host, card))) return null;
    const isAtWork = ({ panel }: ChatHost) =>
      cerrando ? panel.busy || panel._finalizing : panel.busy && Boolean(panel.reqId);
    const isOwner = (host: ChatHost) =>
      isAtWork(host) && carries(host, card) && (!conduce || Boolean(attempt(() => isOnCards(host, card))));
    return once(`owner ${card.id} ${cerrando} ${conduce}`, () => driversOf(card).find(isOwner) ?? null);
  }

  const kbCardWorking = (card: KanbanCard) =>
    kbTurnoDeTarjeta(card, { cerrando: true }) !== null && !board.kbAparcadaId(card.id);

  /** Whether the agent's last turn has failed, as its pill says. The manager has none. */
  const hasFailed = ({ panel: { convId } }: ChatHost) =>
    Boolean(convId && attempt(() => once('failures', chats.openFailures)(convId)));

  const hasStopped = (driver: ChatHost) =>
    once(
      `stopped ${driver.panel.convId}`,
      () => hasFailed(driver) || Boolean(attempt(() => runner.stops.isUserStopped(driver) || isAsideOver(driver))),
    );

  function isLeftAlone(card: KanbanCard): boolean {
    // A card that never had an agent is the user's own work.
    if (card.runState === 'running' || card.paradaPorTi || !(card.agentConvId || card.executionId)) return false;
    const home = kbRealBoardOf(session.KB, card.id);
    const progress = home && kbColEnProceso(home);
    return Boolean(progress && isListed(home, progress.id, card.id)) && !board.kbAparcadaId(card.id);
  }

  /** Whether its agent may be at work on a card that never ran: the manager can have given it that work. */
  const isPerhapsWorked = (card: KanbanCard) => !card.executionId && driversOf(card).some(({ panel }) => panel.busy);

  function kbCardFase(card: KanbanCard): CardPhase {
    const isWorked = kbCardWorking(card);
    const isLeft = !isWorked && isLeftAlone(card);
    if (!isWorked && !isLeft && card.runState !== 'running') return { fase: 'ninguna', motivo: '', hasta: 0 };
    if (kbTeEspera(card)) return { fase: 'espera', motivo: 'tuya', hasta: 0 };
    if (isWorked && kbTurnoDeTarjeta(card)?.panel._waits) return { fase: 'espera', motivo: 'turno', hasta: 0 };
    if (isWorked) return { fase: 'trabaja', motivo: '', hasta: 0 };
    if (isLeft) return { fase: isPerhapsWorked(card) ? 'ninguna' : 'espera', motivo: '', hasta: 0 };
    // How the card fares on another computer is not known here.
    if (isRunElsewhere(card)) return { fase: 'cola', motivo: '', hasta: 0 };
    if (!runner.newcomers.mayGoOn('card', card.id)) return { fase: 'espera', motivo: 'nueva', hasta: 0 };
    const rests = Math.max(0, card.nudgeAfter ?? 0);
    const [driver] = driversOf(card);
    if (!driver) return { fase: 'espera', motivo: 'sinagente', hasta: rests };
    if (hasStopped(driver)) return { fase: 'espera', motivo: 'parado', hasta: rests };
    const { _waitingTokens, _tokenResetAt = 0 } = driver.panel;
    const hasta = _waitingTokens ? Math.max(rests, _tokenResetAt) : rests;
    if (hasta > clock.now() + REST_SHOWN) return { fase: 'espera', motivo: 'descanso', hasta };
    return { fase: 'cola', motivo: '', hasta: 0 };
  }

  return { inOnePass, kbIsZuvRouted, isLeftAlone, kbTurnoDeTarjeta, kbCardWorking, kbCardFase };
}
