// Whoever sends a task again, word for word, wants it done once. The new message stands for the earlier one, which nothing
// takes up any more, whether it had failed or was stopped.
import { HOUR } from '../../base/durations.ts';
import { textOf } from '../../base/json.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { TaskCards } from './cards.ts';
import { retire } from './holds.ts';
import { isVisible } from './kinds.ts';
import { followsQuestion } from './replies.ts';

/** An order that comes again on another day may have to do again what the first one did. */
const SAME_TRY = 12 * HOUR;

/** "Azul", said to two questions, is no order that was given twice. */
const ANSWER_WORDS = 2;

const wordsOf = ({ content }: ChatMessage) => textOf(content).trim();

const isShort = (message: ChatMessage) => wordsOf(message).split(/\s+/, ANSWER_WORDS + 1).length <= ANSWER_WORDS;

/** Whether both messages ask for the same, word for word. The content of a message also names its attachments. */
export const isSentAgain = (message: ChatMessage, earlier: ChatMessage) =>
  wordsOf(message) === wordsOf(earlier) && !message.kbCard && !earlier.kbCard;

/** Closes the originals of a turn's tasks. */
export function closeOriginals(
  tasks: readonly ChatMessage[],
  history: readonly ChatMessage[],
  taskCardIds: TaskCards['taskCardIds'],
): void {
  // A card is played again, and known by its run.
  const hasCards = (task: ChatMessage) =>
    Boolean(task._retiredCardIds?.length) || taskCardIds([task], true, true).length > 0;
  const isOrder = (task: ChatMessage) => isVisible(task) && !task._automatic && !task._duenos && !hasCards(task);
  for (const task of tasks) {
    const earlier = history
      .slice(0, history.indexOf(task))
      .filter((one) => one._taskPending && !tasks.includes(one) && isSentAgain(task, one));
    if (earlier.length === 0 || !isOrder(task) || (isShort(task) && followsQuestion(task, history))) continue;
    for (const original of earlier.filter(isOrder)) {
      const isSameTry = (task.ts ?? 0) - (original.ts ?? 0) < SAME_TRY;
      // With one key for both, what the first try has done counts for the second.
      if (isSameTry && original._taskExecution) task._taskExecution = original._taskExecution;
      retire(original);
    }
  }
}
