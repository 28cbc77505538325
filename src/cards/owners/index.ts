// Who works on a card. The one answer for the board, for Play, for a stop and for the watchdog.
import { kbEnRevision } from '../../board/live/parking.ts';
import { kbTeEspera } from '../../board/live/phase.ts';
import type { CardPhase, KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { OwnerQuestion, Owners } from '../parts.ts';
import type { CardPorts } from '../ports.ts';

const REST_SHOWN = 5 * 60_000;

export function createOwners({ board, chats, clock, live, runner }: CardPorts): Owners {
  const kbIsZuvRouted = ({ agentConvId }: Partial<KanbanCard>) =>
    !agentConvId || chats.index()?.some(({ id }) => id === agentConvId) === false;

  function isDriver(host: ChatHost, card: KanbanCard): boolean {
    return kbIsZuvRouted(card) ? host === chats.manager() : host.panel.convId === card.agentConvId;
  }

  function holds({ panel }: ChatHost, card: KanbanCard): boolean {
    if (card.runReqId && card.runReqId === panel.reqId) return true;
    const frozen = panel._turnTaskCards?.get(card.id);
    return frozen?.requestId === panel.reqId;
  }

  function kbTurnoDeTarjeta(card: KanbanCard, { cerrando }: OwnerQuestion = {}): ChatHost | null {
    const isAtWork = ({ panel }: ChatHost) => panel.busy || (cerrando && panel._finalizing);
    return chats.all().find((host) => isAtWork(host) && isDriver(host, card) && holds(host, card)) ?? null;
  }

  const kbCardWorking = (card: KanbanCard) =>
    !board.kbAparcadaId(card.id) && !kbEnRevision(live.KB, card) && kbTurnoDeTarjeta(card, { cerrando: true }) !== null;

  function kbCardFase(card: KanbanCard): CardPhase {
    const isWorked = kbCardWorking(card);
    if (kbTeEspera(card) && (isWorked || card.runState === 'running'))
      return { fase: 'espera', motivo: 'tuya', hasta: 0 };
    if (isWorked) return { fase: 'trabaja', motivo: '', hasta: 0 };
    if (card.runState !== 'running') return { fase: 'ninguna', motivo: '', hasta: 0 };
    const hasta = Math.max(0, card.nudgeAfter ?? 0);
    const driver = chats.all().find((host) => isDriver(host, card));
    if (!driver) return { fase: 'espera', motivo: 'sinagente', hasta };
    if (runner.stops.isUserStopped(driver)) return { fase: 'espera', motivo: 'parado', hasta };
    return hasta > clock.now() + REST_SHOWN
      ? { fase: 'espera', motivo: 'descanso', hasta }
      : { fase: 'cola', motivo: '', hasta: 0 };
  }

  return { kbIsZuvRouted, kbTurnoDeTarjeta, kbCardWorking, kbCardFase, inOnePass: (pass) => pass() };
}
