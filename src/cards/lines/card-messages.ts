// Which messages of a chat belong to which run of a card. A card may come back to its chat many times.
import { parseJson, recordOf, textOf } from '../../base/json.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { Tasks } from '../../outcome/tasks/index.ts';
import { isVisible } from '../../outcome/tasks/kinds.ts';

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

export function esDeSuEjecucion(named: NamedCards, { id, executionId }: Run): boolean {
  const run = named.get(id);
  return run !== undefined && (!run || !executionId || run === executionId);
}

/** A hidden note that names no cards belongs to the turn before it. */
const opensTurn = ({ role, _system, _shared, _hidden, _paraTarjetas, _sigueTarjetas }: ChatMessage) =>
  role === 'user' && !_system && !_shared && Boolean(!_hidden || _paraTarjetas || _sigueTarjetas);

/** A message that opened a turn, with the cards it named. The turn's replies stand from `start` to `end`. */
interface CardTurn {
  opening: ChatMessage;
  cards: NamedCards;
  start: number;
  end: number;
}

/** This visible message gave the card its present run: nothing before it counts. */
export const opensRunOf = ({ opening, cards }: CardTurn, { id, executionId }: Run) =>
  Boolean(executionId) && isVisible(opening) && cards.get(id) === executionId;

/** The newest first. */
type CardTurns = () => Iterable<CardTurn>;

export function createCardMessages(tasks: Pick<Tasks, 'taskCardIds'>) {
  function tarjetasDeMensaje(message: ChatMessage): NamedCards {
    const ids = message._paraTarjetas ?? message._sigueTarjetas ?? tasks.taskCardIds([message], true, true);
    return new Map(ids.map((id) => [id, runIn(message, id)]));
  }

  /**
   * For one stretch without a wait. Many cards may look through one long chat, so each of its messages is read once, and
   * only when a card has to look so far back.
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
