// Where the review line of a parked card stands: under the last reply of the card's present run, else under its task.
import { textOf } from '../../base/json.ts';
import { allCards } from '../../board/live/general.ts';
import type { KanbanCard } from '../../board/records.ts';
import { isAnswer } from '../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { isVisible } from '../../outcome/tasks/kinds.ts';
import type { CardPorts } from '../ports.ts';
import { createCardMessages, esDeSuEjecucion, opensRunOf } from './card-messages.ts';
import { hasOldReason, saysNotClosed } from './summary.ts';

type Test = (message: ChatMessage) => boolean;

const isReply: Test = (message) =>
  isAnswer(message) && !message._hidden && !message._reviewStatus && !message._lineaRevisar;

/** What its turn did may stand there still, without a line of its own. */
const isFree: Test = ({ appRk, appSummary, appSoloRegistro }) => !appRk && !appSummary && !appSoloRegistro;

export const holdsLine = ({ doneAnswer }: KanbanCard, lineKey: string) =>
  doneAnswer?.rk === lineKey || doneAnswer?.rkPend === lineKey;

export type Places = ReturnType<typeof createPlaces>;

export function createPlaces({ live, runner, isReviewed }: CardPorts) {
  const turnsOf = createCardMessages(runner.tasks);

  /**
   * It carries the line of a parked card. One that no card holds counts as well: the application may have ended before
   * the card was saved with it. Only the old form, with its reason, also stood under tasks that had no card.
   */
  function hasCardLine({ appRk, appSummary }: ChatMessage): boolean {
    const summary = textOf(appSummary);
    if (!appRk || isReviewed(appRk)) return false;
    if (!hasOldReason(summary)) return saysNotClosed(summary);
    return summary.includes('▶') || allCards(live.KB).some((card) => holdsLine(card, appRk));
  }

  const isOpen: Test = (message) => isFree(message) || hasCardLine(message);

  /** For one stretch without a wait, however many cards look for their places. */
  function placesIn(history: readonly ChatMessage[]) {
    const turns = turnsOf(history);

    /** The newest message of the card's present run, among those before `before`, that an agent wrote and `counts`. */
    function lastOfRun(card: KanbanCard, counts: Test, before = history.length): ChatMessage | undefined {
      for (const turn of turns()) {
        const isOfRun = turn.start < before && esDeSuEjecucion(turn.cards, card);
        const reply = isOfRun && history.slice(turn.start, Math.min(turn.end, before)).findLast(counts);
        if (reply) return reply;
        if (opensRunOf(turn, card)) return undefined;
      }
      return undefined;
    }

    function taskOf(card: KanbanCard): ChatMessage | undefined {
      for (const { opening, cards } of turns()) {
        if (isVisible(opening) && esDeSuEjecucion(cards, card)) return opening;
      }
      return undefined;
    }

    return {
      /** Undefined when both places have a line of something else. */
      placeOf(card: KanbanCard): ChatMessage | undefined {
        const reply = lastOfRun(card, isReply);
        if (reply && isOpen(reply)) return reply;
        const task = taskOf(card);
        return task && isOpen(task) ? task : undefined;
      },

      /** The line that the card's run already has in front of this place. */
      lineBefore(end: number, card: KanbanCard): string | undefined {
        return lastOfRun(card, (message) => isReply(message) && hasCardLine(message), end)?.appRk;
      },
    };
  }

  return { hasCardLine, placesIn };
}
