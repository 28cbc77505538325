// The cards of a turn that was lost go to the user. Others of its chat, which still wait, stay as they are.
import type { KanbanCard } from '../../../board/records.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

const REASON = 'el proceso terminó sin devolver respuesta: revisa lo hecho y pulsa ▶ para seguir';

export function createCardRelease(ports: RunnerPorts, parts: Parts) {
  const { board, cards, cardLines, clock } = ports;

  /** Those that the turn worked on. One that only a waiting message carries is still to come. */
  function ofGroup({ panel, isAgentOf }: ChatHost): KanbanCard[] {
    const { taskCardIds } = parts.tasks;
    const tasks = panel._turnTaskUsers ?? [];
    const own = taskCardIds(tasks, true);
    const waiting = taskCardIds(
      panel.queue.map(({ msg }) => msg),
      true,
    );
    const isLeft = ({ id }: KanbanCard) => !waiting.includes(id) && (tasks.length === 0 || own.includes(id));
    return board.cards().filter((card) => isAgentOf(card) && isLeft(card));
  }

  /** True when its review line is still to be written. */
  function park(card: KanbanCard): boolean {
    const { rk, rkPend } = card.doneAnswer ?? {};
    const isNews = board.kbAParaRevisar(card, REASON) || (cards.kbEnRevision(card) && !rk && !rkPend);
    if (!isNews) return false;
    card.revisarMotivo ||= REASON;
    card.lineaRevisarPendiente = true;
    return true;
  }

  /** `presend`: nothing of the turn ran, so there is nothing to review. */
  return function releaseCards(host: ChatHost, reqId: string, presend: boolean): void {
    const group = presend ? undefined : host.cardGroup;
    const bound = board.cards().filter(({ runReqId }) => runReqId === reqId);
    const owned = new Set([...bound, ...(group ? ofGroup(host) : [])]);
    const left = [...owned].filter(({ runState }) => runState === 'running');
    group?.kbResetZuvNudge();
    if (left.length === 0) return;
    for (const card of left) {
      Object.assign(card, { runState: 'idle', runReqId: null, updatedAt: clock.now() });
      if (!presend) card.noAutoRecover = true;
    }
    const parked = presend ? [] : left.filter(park);
    board.save();
    board.repaint();
    if (parked.length > 0) cardLines.kbLineasPendientes(host);
  };
}
