// Where the review line of a parked card stands: under the last reply of the card's present run, else under its task.
import { parseJson, recordOf, textOf } from '../../base/json.ts';
import { allCards } from '../../board/live/general.ts';
import type { KanbanCard } from '../../board/records.ts';
import { isAnswer } from '../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { Tasks } from '../../outcome/tasks/index.ts';
import { isVisible } from '../../outcome/tasks/kinds.ts';
import type { CardPorts } from '../ports.ts';
import { hasOldReason, saysNotClosed } from './summary.ts';

type History = readonly ChatMessage[];

/** Card ids, each with the run of the card that the message was about. Empty: it does not say. */
type NamedCards = ReadonlyMap<string, string>;

type Run = Pick<KanbanCard, 'id' | 'executionId'>;

function runIn({ kbCard, kbCardSnap, kbCardSnaps, _ejecucionDe }: ChatMessage, cardId: string): string {
  // A stored one may still be JSON text.
  const single = kbCard === cardId ? kbCardSnap : undefined;
  const snapshot = kbCardSnaps?.[cardId] ?? recordOf(typeof single === 'string' ? parseJson(single) : single);
  return textOf(snapshot.executionId) || textOf(_ejecucionDe?.[cardId]);
}

function esDeSuEjecucion(named: NamedCards, { id, executionId }: Run): boolean {
  const run = named.get(id);
  return run !== undefined && (!run || !executionId || run === executionId);
}

/** Whether a message opened a turn. A hidden note that names no cards belongs to the turn before it. */
const opensTurn = ({ role, _system, _shared, _hidden, _paraTarjetas, _sigueTarjetas }: ChatMessage) =>
  role === 'user' && !_system && !_shared && Boolean(!_hidden || _paraTarjetas || _sigueTarjetas);

/** A message that opened a turn, with the cards it named. The turn's replies stand from `start` to `end`. */
interface CardTurn {
  opening: ChatMessage;
  cards: NamedCards;
  start: number;
  end: number;
}

/** Whether a visible message gave the card its present run: nothing before it counts. */
const opensRunOf = ({ opening, cards }: CardTurn, { id, executionId }: Run) =>
  Boolean(executionId) && isVisible(opening) && cards.get(id) === executionId;

/** A chat's turns, the newest first. */
type CardTurns = () => Iterable<CardTurn>;

/** Tells which messages of a chat belong to which run of a card. A card may come back to its chat many times. */
function createCardMessages(tasks: Pick<Tasks, 'taskCardIds'>) {
  function tarjetasDeMensaje(message: ChatMessage): NamedCards {
    const ids = message._paraTarjetas ?? message._sigueTarjetas ?? tasks.taskCardIds([message], true, true);
    return new Map(ids.map((id) => [id, runIn(message, id)]));
  }

  /**
   * The chat's turns, for one stretch without a wait. Many cards may look through one long chat, so each of its
   * messages is read once, and only when a card has to look so far back.
   */
  return function turnsOf(history: History): CardTurns {
    const known: (CardTurn | undefined)[] = [];
    let unread = history.length;

    function readNext(): CardTurn | undefined {
      const end = unread;
      let opening: ChatMessage | undefined;
      while (!opening && unread > 0) {
        const message = history[--unread] as ChatMessage;
        if (opensTurn(message)) opening = message;
      }
      return opening && { opening, cards: tarjetasDeMensaje(opening), start: unread + 1, end };
    }

    return function* () {
      for (let at = 0; ; at++) {
        if (at === known.length) known.push(readNext());
        const turn = known[at];
        if (!turn) return;
        yield turn;
      }
    };
  };
}

type Test = (message: ChatMessage) => boolean;

const isReply: Test = (message) =>
  isAnswer(message) && !message._hidden && !message._reviewStatus && !message._lineaRevisar;

/** Whether a message has no line yet. What its turn did may stand there all the same. */
const isFree: Test = ({ appRk, appSummary, appSoloRegistro }) => !appRk && !appSummary && !appSoloRegistro;

export const holdsLine = ({ doneAnswer }: KanbanCard, lineKey: string) =>
  doneAnswer?.rk === lineKey || doneAnswer?.rkPend === lineKey;

export type Places = ReturnType<typeof createPlaces>;

export function createPlaces({ live, runner, isReviewed }: CardPorts) {
  const turnsOf = createCardMessages(runner.tasks);

  /**
   * Whether a message carries the line of a parked card. One that no card holds counts as well: the application may
   * have ended before the card was saved with it. Only the old form, with its reason, also stood under tasks that had
   * no card.
   */
  function hasCardLine({ appRk, appSummary }: ChatMessage): boolean {
    const summary = textOf(appSummary);
    if (!appRk || isReviewed(appRk)) return false;
    if (!hasOldReason(summary)) return saysNotClosed(summary);
    return summary.includes('▶') || allCards(live.KB).some((card) => holdsLine(card, appRk));
  }

  const isOpen: Test = (message) => isFree(message) || hasCardLine(message);

  /** Finds where lines belong in a chat, for one stretch without a wait, however many cards look for their places. */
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
      /** Where the card's line belongs. Undefined when both places have a line of something else. */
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
