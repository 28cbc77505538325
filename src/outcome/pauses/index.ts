// Work that can only go on once the user has acted.
import { attempt, attemptAsync } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import { sha256OfText } from '../../base/sha256.ts';
import type { CardBoard } from '../../board/card-board.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { Api } from '../../bridge/api.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { directiveNames } from '../directive-names.ts';
import { createLineSave, tieToLine } from '../line-save.ts';
import { toldAsFailed } from '../line-text.ts';
import { withoutDirectives } from '../marks.ts';
import type { CardLines, OutcomeParts } from '../ports.ts';
import { cardFinder } from '../tasks/cards.ts';
import { isAsFrozen } from '../tasks/frozen-card.ts';
import type { ChatTurn, TurnEffects } from '../turn.ts';
import { request } from '../user-waits.ts';
import { createGoingOn } from './going-on.ts';
import { createHolding, type Held, type HeldTask, heldTasks } from './hold.ts';
import { createStandingBack } from './standing-back.ts';
import { reviewLine, UNSAVED } from './texts.ts';

export interface PausePorts {
  api: Pick<Api, 'replyStored'>;
  clock: Clock;
  board: CardBoard;
  cardLines: CardLines;
}

/** A reply that asks the user. */
export interface AskingAnswer extends TurnEffects {
  text: string;
  /** What was carried out already, beside the question. */
  appActions?: readonly string[];
  /** Set by `parkTaskWait`: the reply was dealt with as a wait, and none of its turn's work goes on by itself. */
  _parkedWait?: true;
}

export interface Pauses {
  /**
   * Has work wait for the user, if the reply asks for that. True when the turn is over. False: the reply goes on as
   * usual, or with `_parkedWait` to the closing steps.
   */
  parkTaskWait(turn: ChatTurn, answer: AskingAnswer): Promise<boolean>;
  /** Whether a nudge for these cards must stand back for a cut task. */
  empujeEsperaACortada(host: ChatHost, cardIds: readonly string[]): boolean;
}

/**
 * What the reply asks of the user, without directives: a question in plain words may share its line with one, whose
 * payload must not be stored.
 */
const questionsIn = (reply: string) =>
  request(reply).map((question) => ({ ...question, reason: withoutDirectives(question.reason).trim() }));

export function createPauses(ports: PausePorts, parts: OutcomeParts): Pauses {
  const { api, board, clock } = ports;
  const hold = createHolding(ports);
  const { addNote, goOn } = createGoingOn(ports, parts);
  const saveLine = createLineSave(ports);

  /**
   * The live cards of these tasks. Undefined for a late reply: a card is gone, was changed by the user or has been
   * taken by another turn.
   */
  function liveCards({ _turnTaskCards }: LiveChat, tasks: readonly HeldTask[]): KanbanCard[] | undefined {
    const cardOf = cardFinder(board);
    const cards: KanbanCard[] = [];
    for (const id of new Set(tasks.flatMap(({ cardIds }) => cardIds))) {
      const [card, frozen] = [cardOf(id), _turnTaskCards?.get(id)];
      if (!card || !frozen || !isAsFrozen(card, frozen)) return undefined;
      cards.push(card);
    }
    return cards;
  }

  function addLine(host: ChatHost, question: ChatMessage, { requests, cards }: Held, answer: AskingAnswer): void {
    const actions = [...(answer.appActions ?? []), ...toldAsFailed(answer.notDone)];
    const summary = reviewLine(requests);
    const line = parts.outcome.commitActions(host, question, { actions, summary });
    host.drawLines(question);
    if (!line) return;
    for (const card of cards) tieToLine(card, question.content, line, clock.now());
    if (cards.length > 0) board.save();
    saveLine(host, { message: question, line, isParked: cards.length > 0 });
  }

  /**
   * Tells that the question is stored, so that the agent's next turn goes on in its session, unless it still has to
   * read which of its directives were left undone.
   */
  function reportStored({ chatKey, reqId }: ChatTurn, reply: string, { content }: ChatMessage): void {
    if (!chatKey || directiveNames(reply).size > 0) return;
    void attemptAsync(() => api.replyStored(chatKey, sha256OfText(content), reqId));
  }

  return {
    async parkTaskWait(turn, answer) {
      const { host } = turn;
      const { panel } = host;
      const requests = questionsIn(answer.text);
      if (requests.length === 0 || !turn.owns()) return false;
      const completion = parts.outcome.completionForTurn(answer.text, host);
      const tasks = heldTasks(requests, panel, completion, parts.tasks);
      const cards = liveCards(panel, tasks);
      if (tasks.length === 0 || !cards) return false;

      parts.outcome.commitCounts(completion, host);
      parts.outcome.aplicaProgreso(answer.text, { host, answer }, completion.report);
      const held = { requests, tasks, cards };
      const question = hold(turn, answer, held);
      parts.repairs.resetRepairs(host.keys().repairs);
      const note = addNote(turn);
      const isStored = await attemptAsync(() => {
        board.save();
        return host.saveProven({ tasks: true });
      });
      if (!turn.owns()) return true;

      host.setRunningTask(null);
      board.repaint();
      host.draw(question);
      if (!isStored) host.draw({ role: 'assistant', content: UNSAVED, ts: question.ts });
      reportStored(turn, answer.text, question);
      attempt(() => addLine(host, question, held, answer));
      board.refreshKbAgentPills();

      if (note && goOn(turn, note, Boolean(isStored))) return true;
      answer._parkedWait = true;
      return false;
    },

    empujeEsperaACortada: createStandingBack(ports, parts),
  };
}
