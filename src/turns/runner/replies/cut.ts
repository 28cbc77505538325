// A turn that was stopped before its end: it runs again, or the chat says so.
import { DELETED_CARD, INTERRUPTED, stoppedBecause, UNKNOWN_CAUSE } from '../../../chat/endings.ts';
import { terminalTurnMessage } from '../../../outcome/terminal.ts';
import type { ChatTurn } from '../../../outcome/turn.ts';
import { t } from '../../../ui/strings.ts';
import type { FailedTurn, RanTurn } from '../../records.ts';
import { keepCardsFromRestarting, showSentBack } from '../failures/notes.ts';
import type { Ending, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { STEER_REASON } from '../queue/waiting.ts';
import { HUNG } from '../watches/stuck.ts';

const MAY_HAVE_ACTED =
  'este intento ya ejecutó acciones reales, así que no se reanuda automáticamente. Pulsa ▶ para continuar.';
const UNANSWERED_AS_DELETED = `Tu aviso quedó sin contestar: ${DELETED_CARD}`;

/** What the chat says of the cut. What was done for a card that is deleted has nothing to go on with. */
export const interruption = ({ safeToReplay, abortReason }: RanTurn) =>
  safeToReplay === false && abortReason !== DELETED_CARD
    ? INTERRUPTED + MAY_HAVE_ACTED
    : stoppedBecause(abortReason || UNKNOWN_CAUSE);

export function createCut({ board, clock, toast }: RunnerPorts, { failures, repairs, runs, stops }: Parts) {
  /** Runs the same task again with the user's note, which stands in the history already. */
  function runWithNote({ host, reqId }: ChatTurn, answer: RanTurn): void {
    failures.conLoHecho(host, answer);
    void host.save();
    host.saveQueue();
    host.panel._steerHandled = reqId;
    runs.start(host, { automatic: true });
  }

  function tell({ host }: ChatTurn, answer: RanTurn): void {
    host.panel._stoppedUnfinished = true;
    showSentBack(host);
    const message = terminalTurnMessage(host.history(), answer, host.word(interruption(answer)), clock.now());
    host.history().push(message);
    void host.save();
    host.draw(message);
  }

  return function endCut(turn: ChatTurn, answer: RanTurn): Ending {
    const { host, reqId, silentRestart } = turn;
    const { panel } = host;
    const isUnsafe = answer.safeToReplay === false;
    if (isUnsafe) host.setPendingContinuation(null);
    repairs.resetRepairs(host.keys().repairs);

    const isCardStop = panel._corteDeTarjetaReq === reqId;
    if (isCardStop && (panel._steerReq === reqId || panel._steerAfter === reqId)) {
      Object.assign(panel, { _steerReq: false, _steerAfter: false });
      toast(host.word(answer.abortReason === DELETED_CARD ? UNANSWERED_AS_DELETED : t('kbSteerSinContestar')));
    }
    // Also after giving a note, or while a hung turn ends, the user may have stopped the chat.
    const mayRunAgain = !isCardStop && !stops.isUserStopped(host);
    // A page that has begun anew since knows of the steer by its reason alone.
    const isSteered = panel._steerReq === reqId || answer.abortReason === STEER_REASON;
    if (isSteered && mayRunAgain) {
      panel._steerReq = false;
      runWithNote(turn, answer);
      return 'over';
    }
    if ((silentRestart || answer.abortReason === HUNG) && mayRunAgain) {
      if (isUnsafe) {
        // Like a process that was killed from outside: after a moment, and told what it had done.
        const { actions } = answer;
        const cut: FailedTurn = { ok: false, error: HUNG, actions, safeToReplay: false };
        if (failures.reanudaTrasCorteExterno(host, cut, `El agente ${HUNG}.`)) return 'closing';
      } else {
        if (stops.autoTurnAllowed(host, { counts: false })) runs.start(host, { automatic: true });
        return 'over';
      }
    }
    if (isUnsafe) keepCardsFromRestarting(board, turn, host.word(interruption(answer)));
    tell(turn, answer);
    return 'closing';
  };
}
