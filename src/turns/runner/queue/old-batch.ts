// Earlier versions moved a whole queue into the history at once. Its messages run one by one.
import { isCopyOf } from '../../../conversations/record/queue.ts';
import { storedQueue, storeQueue } from '../../../conversations/record/stored-queues.ts';
import type { ChatMessage, QueuedMessage } from '../../../conversations/records.ts';
import { asksOrAnswers } from '../../../conversations/unanswered.ts';
import { isVisible } from '../../../outcome/tasks/kinds.ts';
import type { Parts, Queue } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

/** The two chats whose oldest batches lack some of the marks. */
const MANAGER = '__zuv__';
const LOOPS = '__loops__';

/** The messages of the user since the last answer. */
function unansweredRun(history: readonly ChatMessage[]): ChatMessage[] {
  const answered = history.findLastIndex((message) => message && message.role !== 'user' && asksOrAnswers(message));
  return history.slice(answered + 1).filter((message) => message && isVisible(message));
}

/**
 * Whether a message came into the history with such a batch. False for one that was parked or stopped, that answered a
 * wait, or that the queue of today let go.
 */
function isOfOldBatch(message: ChatMessage, key: string): message is QueuedMessage {
  const { _qid, _taskBatchId, _taskPending } = message;
  const isPending = _taskPending === true || (key === MANAGER && _taskPending === undefined);
  const isMarked =
    message._taskStopped || message._taskCountStalled || message._deCola || message._v1526 || message._waitReplyApplied;
  return Boolean(_qid && (_taskBatchId || key === LOOPS) && isPending && !isMarked);
}

function asNew(message: QueuedMessage): QueuedMessage {
  const {
    _taskBatchId,
    _taskPending,
    _taskExecution,
    _taskWaitingUser,
    _taskWaitingOnly,
    _ownedCardIds,
    ...submitted
  } = message;
  return submitted as QueuedMessage;
}

export function createBatchReturn({ storage }: RunnerPorts, { web }: Parts): Queue['devuelveLoteViejo'] {
  return function devuelveLoteViejo(history, key) {
    if (web.webExecutionBlocked()) return false;
    const returned = unansweredRun(history).slice(1);
    if (returned.length === 0 || !returned.every((message) => isOfOldBatch(message, key))) return false;

    const queue = storedQueue(storage, key);
    if (!queue) return false;
    const missing = returned.filter((message) => !queue.some((queued) => isCopyOf(queued, message)));
    const next = [...(missing as QueuedMessage[]).map(asNew), ...queue];
    storeQueue(storage, key, next);
    // The history gives up only what the queue is sure to hold.
    if (JSON.stringify(storedQueue(storage, key)) !== JSON.stringify(next)) return false;
    for (const message of returned) history.splice(history.indexOf(message), 1);
    return true;
  };
}
