// The cards of a turn that was lost go to the user. Others of its chat wait for theirs, also one that was played again.
import type { KanbanCard } from '../../../board/records.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { RunnerPorts } from '../ports.ts';

const REASON = 'el proceso terminó sin devolver respuesta: revisa lo hecho y pulsa ▶ para seguir';

export function createCardRelease({ board, cards, cardLines, clock }: RunnerPorts) {
  /** Leaves a card to the user. True when its review line is still to be written. */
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
    const left = board.cards().filter(({ runReqId, runState }) => runReqId === reqId && runState === 'running');
    if (!presend) host.cardGroup?.kbResetZuvNudge();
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
