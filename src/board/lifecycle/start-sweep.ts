// Cards that an earlier run of the application had stopped pushing go to "Para revisar", once for each start.
import { attempt } from '../../base/answer.ts';
import { allCards, kbRealBoardOf } from '../live/general.ts';
import { isListed } from '../live/order.ts';
import { kbAParaRevisar, kbEnHechos } from '../live/parking.ts';
import type { KanbanCard } from '../records.ts';
import { KB_CIERRE_CAP, KB_DESCANSO_MAX, KB_VERIFY_CAP } from './budgets.ts';
import type { LifecyclePorts } from './ports.ts';
import { ANSWER_FIRST, LEFT_BY_REVIEW, LEFT_UNFINISHED, OLD_ANSWER_FIRST } from './reasons.ts';

/**
 * One mark or too many rests is enough. Otherwise a budget must be spent, the card must have
 * rested at least once and its wake-up time must have come: with a spent budget, restCount 1 and
 * nudgeAfter 1001, it is left alone at 1000 and given up at 1001.
 */
function wasGivenUp(card: KanbanCard, now: number): boolean {
  const { restCount = 0, cierreCount = 0, verifyCount = 0, nudgeAfter = 0 } = card;
  if (card.reviewParked || card.noAutoRecover || restCount > KB_DESCANSO_MAX) return true;
  const isSpent = cierreCount >= KB_CIERRE_CAP || verifyCount >= KB_VERIFY_CAP;
  return isSpent && restCount > 0 && nudgeAfter <= now;
}

/**
 * A pending key counts as well, so a card whose line is still on its way to the disk is taken to
 * have one.
 */
const hasLine = ({ doneAnswer }: KanbanCard) => Boolean(doneAnswer?.rk || doneAnswer?.rkPend);

type SweepPorts = Pick<LifecyclePorts, 'clock' | 'live' | 'repaint' | 'save'>;

/**
 * Makes the sweep, which answers whether something changed. While no card is there it has not run, and may be asked
 * again.
 */
export function createStartSweep({ live, clock, save, repaint }: SweepPorts): () => boolean {
  let hasRun = false;

  const park = (card: KanbanCard, reason: string) => kbAParaRevisar(live.KB, card, reason, clock);

  /** The review line of a parked card is still to be written in its chat. */
  function askForLine(card: KanbanCard): true {
    card.lineaRevisarPendiente = true;
    return true;
  }

  function parkWaiting(card: KanbanCard, isInReview: boolean): boolean {
    const reason = ANSWER_FIRST + (card.waitingForUser?.reason ?? '');
    if (park(card, reason)) {
      delete card.reviewParked;
      return askForLine(card);
    }
    if (!isInReview) return false;
    // A reason in the old wording is replaced even where the line exists already. That replacement
    // is then the only change to report, hence the answer below.
    const isOld = card.revisarMotivo?.startsWith(OLD_ANSWER_FIRST) ?? false;
    if (isOld) card.revisarMotivo = reason;
    if (card.lineaRevisarPendiente || hasLine(card)) return isOld;
    card.revisarMotivo ||= reason;
    return askForLine(card);
  }

  function parkGivenUp(card: KanbanCard, isInReview: boolean): boolean {
    // The mark is read before it is deleted because it chooses the reason. Its removal alone is a
    // change to save, even if the card then stays where it is.
    const { reviewParked: isOld } = card;
    delete card.reviewParked;
    const reason = isOld ? LEFT_BY_REVIEW : LEFT_UNFINISHED;
    if (park(card, reason)) return askForLine(card);
    // An unmarked card in review that has its line is left as it is, while a marked one gets a new
    // line all the same.
    if (!isInReview || (!isOld && hasLine(card))) return Boolean(isOld);
    card.column = 'review';
    card.revisarMotivo ||= reason;
    return askForLine(card);
  }

  function sweep(card: KanbanCard): boolean {
    if (card.runState === 'running' || card.paradaPorTi) return false;
    if (!card.waitingForUser && !wasGivenUp(card, clock.now())) return false;
    const board = kbRealBoardOf(live.KB, card.id);
    if (!board || kbEnHechos(board, card)) return false;
    // Taken before parking, which may itself put the card in this list.
    const isInReview = isListed(board, 'review', card.id) ?? false;
    return card.waitingForUser ? parkWaiting(card, isInReview) : parkGivenUp(card, isInReview);
  }

  return function kbBarridoParaRevisar() {
    const cards = allCards(live.KB);
    if (hasRun || cards.length === 0) return false;
    hasRun = true;
    // The filter sweeps the cards while it collects them, so one save and one repaint serve all
    // that changed.
    const changed = cards.filter((card) => attempt(() => sweep(card)));
    if (changed.length === 0) return false;
    attempt(save);
    attempt(repaint);
    return true;
  };
}
