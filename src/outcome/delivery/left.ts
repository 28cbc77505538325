// Completes what a page has left that ended between the save of a delivery and that of the cards which it completes.
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { DeliveredCard } from '../../conversations/reply-fields.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import { isSameTask } from '../counting/cards.ts';
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import { cardFinder } from '../tasks/cards.ts';
import { isVisible } from '../tasks/kinds.ts';

/**
 * Whether the card still stands as the reply left it: neither the page that has ended nor anybody since has touched it.
 */
function isLeft(card: KanbanCard, delivered: DeliveredCard, deliveryMessageId: string | undefined): boolean {
  const { scope = '', executionId = null, agentConvId = null, requestId } = delivered;
  const isTaken = Boolean(card.runReqId) && card.runReqId !== requestId;
  const isHeld = isTaken || card.runState === 'done' || card.paradaPorTi || card.waitingForUser;
  // One that the user has put back keeps its receipt.
  if (isHeld || card.completionReceipt?.deliveryMessageId === deliveryMessageId) return false;
  return isSameTask(card, { card, scope, executionId, agentConvId, requestId: null });
}

export function createFinishing({ board }: Pick<OutcomePorts, 'board'>, parts: OutcomeParts) {
  function closeCards(host: ChatHost, message: ChatMessage): void {
    const { _completionDelivery, _qid: deliveryMessageId, appRk: line, ts: at } = message;
    const cardOf = cardFinder(board);
    let hasClosed = false;
    for (const delivered of _completionDelivery?.cards ?? []) {
      const { answer, ...done } = delivered;
      const card = cardOf(done.cardId);
      if (answer === undefined || !card || !isLeft(card, delivered, deliveryMessageId)) continue;
      card.runReqId = done.requestId;
      const receipt = { ...done, deliveryMessageId };
      board.kbCompleta(card, { answer: answer ? { text: answer, at } : null, line, receipt });
      hasClosed = true;
    }
    if (!hasClosed) return;
    host.cardGroup?.renew();
    board.save();
    board.repaint();
  }

  function isOver(task: ChatMessage): boolean {
    const cardIds = parts.tasks.taskCardIds([task], true, true);
    const cardOf = cardFinder(board);
    return cardIds.length > 0 && cardIds.every((id) => cardOf(id)?.runState === 'done');
  }

  return function finishDelivery(host: ChatHost): void {
    const history = host.history();
    const at = history.findLastIndex(({ _completionDelivery }) => _completionDelivery?.cards.length);
    const message = history[at];
    if (!message || !board.isLoaded() || host.hasStopMark()) return;
    // After a new task, or a stop, the cards are that task's, or the user's. The task of another card does not count here:
    // the next one in the queue may begin before the board is stored.
    const next = history.slice(at).filter(isVisible);
    const isOfOther = ({ kbCard }: ChatMessage) =>
      Boolean(kbCard) && !message._completionDelivery?.cards.some(({ cardId }) => cardId === kbCard);
    if (!next.every(isOfOther)) return;
    const owners = message._completionDelivery?.owners ?? [];
    const tasks = history.filter(({ _taskExecution }) => _taskExecution && owners.includes(_taskExecution));
    const open = tasks.filter(({ _taskPending }) => _taskPending);
    // The chat may be on disk with its tasks done, and the board not.
    closeCards(host, message);
    const over = open.filter(isOver);
    for (const task of over) task._taskPending = false;
    // A turn ends its plan last. One that is left open would send the agent on with what is done.
    const plan = host.plan();
    const isPlanOver =
      next.length === 0 && PLAN_LARGO.enMarcha(plan) && tasks.length > 0 && over.length === open.length;
    if (isPlanOver) host.setPlan(PLAN_LARGO.cierra(plan));
    if (over.length > 0 || isPlanOver) void host.save();
  };
}
