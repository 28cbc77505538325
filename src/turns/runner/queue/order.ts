// Whose turn it is, of the messages that wait. What the user wrote behind a task that then failed halfway counts on that
// task, so it waits until the task is done, or until he picks the message himself.
import { textOf } from '../../../base/json.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { QueueEntry } from '../../../conversations/live/turn.ts';
import { isAnswer } from '../../../conversations/message-kinds.ts';
import type { ChatMessage, QueuedMessage } from '../../../conversations/records.ts';
import { isVisible, startOfTurn, tasksOfTurn } from '../../../outcome/tasks/kinds.ts';
import type { Parts } from '../parts.ts';

const HELD = 'En espera: lo que escribiste después cuenta con la tarea anterior, que no consta como terminada.';
const GO_ON = 'Escribe «continúa» para terminarla, o pulsa «↑ dirigir ahora» en lo que deba empezar ya.';
const PICK = 'Pulsa «↑ dirigir ahora» en lo que deba empezar.';

type History = readonly ChatMessage[];

const isSaid = (message: ChatMessage) => isAnswer(message) && !message._hidden;

/** Whether the chat tells here that a turn has failed or was cut, and a task of it is still open. */
const isOpenFailure = (history: History, at: number) =>
  textOf(history[at]?.content).trimStart().startsWith('⚠') &&
  tasksOfTurn(history, at).some(({ _taskPending }) => _taskPending);

/** Whether the chat's last turn has ended so. */
export const endsOnFailure = (history: History): boolean => isOpenFailure(history, history.findLastIndex(isSaid));

/** Whether such a failure has left its task half done: an attempt has acted, or may have. */
function isHalfDone(history: History, at: number): boolean {
  if (!isOpenFailure(history, at)) return false;
  // What an earlier try had done stands in a note to the agent.
  const tries = history.slice(startOfTurn(history, at) + 1, at);
  return Boolean(history[at]?._unsafe) || tries.some(({ toolActions }) => toolActions);
}

/** The time of the last failure that holds back what was written before it; 0 without one since `oldest`. */
function holdsUntil(history: History, oldest: number): number {
  const lastWord = history.findLastIndex((message) => isVisible(message) && !message._automatic);
  const failures = history.filter((message, at) => {
    if (!isSaid(message) || (message.ts ?? 0) < oldest) return false;
    // What was refused may have left its task undone, and nothing tells. The user does, by his next word.
    return message._refusedLast ? at > lastWord : isHalfDone(history, at);
  });
  return Math.max(0, ...failures.map(({ ts = 0 }) => ts));
}

/** Whether a message that waits stands in the history, too. A save may have been cut between the two. */
const hasArrived = ({ msg }: QueueEntry, history: History) =>
  Boolean(msg._qid) && history.some(({ _qid }) => _qid === msg._qid);

/** Parts what has not reached the history: the messages whose turn comes, in order, and those that wait for the user. */
export function sortWaiting(
  queue: readonly QueueEntry[],
  history: History,
): { next: QueueEntry[]; held: QueueEntry[] } {
  const owed = queue.filter((entry) => !hasArrived(entry, history));
  if (owed.length === 0) return { next: [], held: [] };
  const until = holdsUntil(history, Math.min(...owed.map(({ msg }) => msg.ts ?? 0)));
  // Cards and agents bring tasks of their own.
  const isBehind = ({ _afterStop, ts = 0 }: QueuedMessage) => !_afterStop && ts <= until && until > 0;
  const isHeld = ({ msg }: QueueEntry) => !msg._automatic && Boolean(msg._atRest || isBehind(msg));
  const free = owed.filter((entry) => !isHeld(entry));
  const isFirst = ({ msg }: QueueEntry) => Boolean(msg._afterStop);
  return {
    next: [...free.filter(isFirst), ...free.filter((entry) => !isFirst(entry))],
    held: owed.filter(isHeld),
  };
}

/**
 * Whether the user's "continúa" takes up something unfinished now. It passes over what he had stopped before he went on
 * to something else.
 */
export function canContinue(host: ChatHost, { tasks }: Pick<Parts, 'tasks'>): boolean {
  const resumed = tasks.taskUsersForTurn([...host.history(), { role: 'user', content: 'continúa' }]);
  return resumed.some(({ _taskPending }) => _taskPending);
}

/**
 * Has the chat say why nothing starts, when all that waits counts on a task that stands half done. Takes that back once
 * it is so no more.
 */
export function tellHeld(host: ChatHost, parts: Pick<Parts, 'tasks'>): boolean {
  const { panel } = host;
  const { next, held } = sortWaiting(panel.queue, host.history());
  const isHeld = next.length === 0 && held.length > 0;
  if (isHeld) {
    panel._nextTry = { reason: `${HELD} ${canContinue(host, parts) ? GO_ON : PICK}`, awaitsUser: true };
  } else if (panel._nextTry?.reason.startsWith(HELD)) panel._nextTry = null;
  host.showRest();
  return isHeld;
}
