// Every message of the user that asks for work is a task, and a turn works on one of them.
import type { Clock } from '../../base/clock.ts';
import type { CardBoard } from '../../board/card-board.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { OutcomeParts } from '../ports.ts';
import { createAnswers } from './answers.ts';
import { createTaskCards } from './cards.ts';
import { createContinueChain } from './continue-chain.ts';
import { createFreeze } from './freeze.ts';
import { isHeld } from './kinds.ts';
import { createSelection } from './selection.ts';
import { liftStallOf } from './stalls.ts';
import { createWaits } from './waits.ts';
import { tieYes } from './yes.ts';

export interface TaskPorts {
  clock: Clock;
  board: CardBoard;
}

export interface Tasks {
  /** The cards that the tasks own, each once, in order. */
  taskCardIds(tasks: readonly ChatMessage[], withWaiting?: boolean, withParked?: boolean): string[];
  /** The cards of these tasks, also the parked ones that the panel's turn froze. */
  turnoCardIds(panel: LiveChat, tasks: readonly ChatMessage[], withWaiting?: boolean): string[];
  /** What the next turn takes. `all`: every unfinished task that the user's "continue" covers. */
  taskUsersForTurn(history: readonly ChatMessage[], all?: boolean): ChatMessage[];
  /** Fixes the turn's tasks and their cards in the panel. Comes after its new request id. */
  freezeTurnTasks(host: ChatHost): void;
  /** Whether all of a task's cards are parked, and it has some. */
  kbSoloAparcadas(task: ChatMessage): boolean;
  /** Whether a message is only a note on tasks that were at work. One that brings a card is a task itself. */
  isNote(message: ChatMessage): boolean;
  /** The cards of the task that was left unanswered. */
  tarjetasDeLoCortado(history: readonly ChatMessage[]): string[];
  /**
   * Whether that task is all about cards that the user has stopped on the board, deleted, or given to another agent.
   */
  pideSoloParadas(host: ChatHost): boolean;
  /** Takes such cards, and those that are gone or were played again, from their unfinished tasks, as each turn's start does. */
  sueltaTarjetas(host: ChatHost): void;

  /** Whether every pending task waits on the user. `reconcile` also drops waits whose cards are gone. */
  taskWaitOnly(host: ChatHost, reconcile?: boolean): boolean;
  /** Gives the user's replies to the questions that they answer. */
  resumeTaskWait(host: ChatHost): void;
  /** Ends the standstill of the tasks of these cards, where the card is at work again. */
  liftStallOf(cardIds: readonly string[], history: readonly ChatMessage[]): void;

  /** The next task of the user's "continue" that no turn of it has started. */
  sigueSiguienteTarea(history: readonly ChatMessage[]): ChatMessage | undefined;
  /** Whether there is such a task that is none of `owners`. */
  sigueTieneMas(history: readonly ChatMessage[], owners?: readonly ChatMessage[]): boolean;
  /** The hidden note that starts that task. */
  sigueSiguiente(history: readonly ChatMessage[]): ChatMessage;
}

export function createTasks(ports: TaskPorts, parts: Pick<OutcomeParts, 'outcome'>): Tasks {
  const { board, clock } = ports;
  const cards = createTaskCards(board);
  const selection = createSelection(board, cards);
  const waits = createWaits(board, cards, selection);
  const answers = createAnswers(ports, cards, selection);
  const { freeze, sueltaTarjetas } = createFreeze(ports, parts, cards, selection);
  return {
    ...cards,
    ...selection,
    ...waits,
    ...answers,
    ...createContinueChain(clock, cards, selection),
    sueltaTarjetas,
    liftStallOf: (cardIds, history) => liftStallOf(cardIds, history, board),
    resumeTaskWait(host) {
      tieYes(host.history());
      answers.resumeTaskWait(host);
    },
    freezeTurnTasks(host) {
      tieYes(host.history());
      if (host.history().some(isHeld)) {
        waits.taskWaitOnly(host, true);
        answers.resumeTaskWait(host);
      }
      freeze(host);
    },
  };
}
