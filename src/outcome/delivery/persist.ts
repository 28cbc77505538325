// A reply completes nothing before it was read back from the disk, with the tasks that it answers.
import { attemptAsync } from '../../base/answer.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { DeliveredCard } from '../../conversations/reply-fields.ts';
import type { CardCompletion, TurnCompletion } from '../completion.ts';
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import type { ReplyTurn } from '../reply-outcome.ts';
import { stopWithRecord, terminalTurnMessage } from '../terminal.ts';
import { isCompleted, receiptOf } from './cards.ts';
import type { createCommit } from './commit.ts';
import { closeUnits } from './units.ts';

const NOT_CONFIRMED =
  '⚠ No se pudo confirmar la respuesta en disco. La tarea sigue pendiente y el turno está detenido.';

/** Whether the reply completes the whole turn, or at least one of its cards. */
function completesSomething(completion: TurnCompletion): boolean {
  const { _deliveryEligible, deliveryInvalid, reviewDeferred, complete, states } = completion;
  if (!_deliveryEligible || deliveryInvalid || reviewDeferred) return false;
  return complete || states.some((state) => isCompleted(state, completion));
}

export function createPersist(ports: OutcomePorts, parts: OutcomeParts, { commit }: ReturnType<typeof createCommit>) {
  /**
   * Ends the turn's tasks, and answers how to take that back. A card tells by its receipt that it is done. A task
   * without cards, or with none that is left to this turn, has only its own mark, which is stored with the reply.
   */
  function endTasks({ complete, users, states }: TurnCompletion, { host }: ReplyTurn): () => void {
    const reopenUnits = complete ? closeUnits(host.history(), users, ports.clock.now()) : undefined;
    const left = new Set(states.map(({ card }) => card.id));
    const hasCards = (task: ChatMessage) => parts.tasks.taskCardIds([task], true, true).some((id) => left.has(id));
    const ended = complete ? users.filter((task) => !task._taskWaitingUser && !hasCards(task)) : [];
    const before = ended.map(({ _taskPending }) => _taskPending);
    for (const task of ended) task._taskPending = false;
    return function giveBack() {
      reopenUnits?.();
      for (const [at, task] of ended.entries()) if (task._taskPending === false) task._taskPending = before[at];
    };
  }

  function writeDelivery(completion: TurnCompletion, message: ChatMessage, { host, reqId, chatKey }: ReplyTurn): void {
    const { users, states, deliveryAnswers } = completion;
    for (const stored of [message, ...users]) stored._qid ||= `delivery:${crypto.randomUUID()}`;
    function delivered(state: CardCompletion): DeliveredCard {
      const answer = deliveryAnswers?.get(state.card.id);
      return { ...receiptOf(state), ...(answer !== undefined && { answer: answer?.text ?? '' }) };
    }
    message._completionDelivery = {
      requestId: reqId,
      conversationId: chatKey ?? host.keys().turn ?? '',
      owners: users.flatMap(({ _taskExecution }) => _taskExecution ?? []),
      cards: states.filter(({ alreadyComplete }) => !alreadyComplete).map(delivered),
    };
  }

  /** Ends the turn with a record in the reply's place: a restart may find nothing else of it. */
  function stop({ host, answer, actions }: ReplyTurn, message: ChatMessage): void {
    const history = host.history();
    const at = history.indexOf(message);
    if (at >= 0) history.splice(at, 1);
    host.undraw(message);
    const content = [message.content, NOT_CONFIRMED].filter(Boolean).join('\n\n');
    const ending = { ...answer, error: 'delivery not confirmed', safeToReplay: false };
    const record = terminalTurnMessage(history, ending, content, ports.clock.now());
    const appActions = [...new Set([...(message.appActions ?? []), ...actions])];
    stopWithRecord(ports, parts, host, { ...record, _qid: message._qid, appActions });
  }

  return async function persistCompletionDelivery(
    completion: TurnCompletion,
    message: ChatMessage,
    turn: ReplyTurn,
  ): Promise<boolean> {
    if (!completesSomething(completion)) return true;
    const { host } = turn;
    const isThere = (stored: ChatMessage) => host.history().includes(stored);
    if (!turn.owns() || !isThere(message)) return false;

    const giveBack = endTasks(completion, turn);
    writeDelivery(completion, message, turn);
    const messages = [message, ...completion.users];
    /**
     * Saves the reply with its tasks. False also when a task changed meanwhile, as when the user stops one of its
     * cards.
     */
    async function trySave(): Promise<boolean> {
      const texts = messages.map((stored) => JSON.stringify(stored));
      const isSaved = await attemptAsync(() => host.saveProven({ messages }));
      return (
        isSaved === true && messages.every((stored, at) => isThere(stored) && JSON.stringify(stored) === texts[at])
      );
    }
    // A program that holds or replaces the file does so for a moment.
    const isStored = (await trySave()) || (turn.owns() && (await trySave()));
    // Also in a turn that has lost its panel: nobody else knows that the task is still open.
    if (!isStored) giveBack();
    if (!turn.owns()) return false;
    if (!isStored) {
      completion.complete = false;
      stop(turn, message);
      return false;
    }
    completion.deliveryMessageId = message._qid;
    commit(completion, turn);
    return true;
  };
}
