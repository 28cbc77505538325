// Whose turn it is, of the messages that wait. What the user wrote behind a task that then failed halfway counts on that
// task, so it waits until the task is done, or until he picks the message himself.
import { textOf } from '../../../base/json.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { QueueEntry } from '../../../conversations/live/turn.ts';
import { isAnswer } from '../../../conversations/message-kinds.ts';
import type { ChatMessage, QueuedMessage } from '../../../conversations/records.ts';
import { isVisible, startOfTurn, tasksOfTurn } from '../../../outcome/tasks/kinds.ts';
import { tieYes } from '../../../outcome/tasks/yes.ts';
import type { Parts } from '../parts.ts';

const HELD = 'En espera: lo que escribiste después cuenta con la tarea anterior, que no consta como terminada.';
/** The same where no failure is known: only a stop keeps them. */
const AT_REST = 'En pausa: tus mensajes siguen en cola.';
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

/** The places of the failures since `oldest` that hold back what was written before them. */
function holdingFailures(history: History, oldest: number): number[] {
  const lastWord = history.findLastIndex((message) => isVisible(message) && !message._automatic);
  return history.flatMap((message, at) => {
    if (!isSaid(message) || (message.ts ?? 0) < oldest) return [];
    // What was refused may have left its task undone, and nothing tells. The user does, by his next word.
    const holds = message._refusedLast ? at > lastWord : isHalfDone(history, at);
    return holds ? [at] : [];
  });
}

/** The end of the turn before the one that failed here: what was written by then was there when that one began. */
function endBefore(history: History, failedAt: number): number {
  const begunAt = startOfTurn(history, failedAt);
  return history.findLast((message, at) => at < begunAt && isSaid(message))?.ts ?? 0;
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
  const failures = holdingFailures(history, Math.min(...owed.map(({ msg }) => msg.ts ?? 0)));
  // What the user wrote once he had stopped a turn does not count on that one, but on those that have begun since.
  const isBehind = ({ _afterStop, ts = 0 }: QueuedMessage) =>
    failures.some((at) => ts <= (_afterStop ? endBefore(history, at) : (history[at]?.ts ?? 0)));
  // Cards and agents bring tasks of their own.
  const isHeld = ({ msg }: QueueEntry) => Boolean(msg._atRest) || (!msg._automatic && isBehind(msg));
  return { next: owed.filter((entry) => !isHeld(entry)), held: owed.filter(isHeld) };
}

/**
 * Whether the user's "continúa" takes up something unfinished now. Right behind a question or finished work it is a word
 * on that, and it passes over what he had stopped before he went on to something else.
 */
export function canContinue(host: ChatHost, { tasks }: Pick<Parts, 'tasks'>): boolean {
  const history: ChatMessage[] = [...host.history(), { role: 'user', content: 'continúa' }];
  tieYes(history);
  return tasks.taskUsersForTurn(history).some(({ _taskPending }) => _taskPending);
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
    const goesOn = canContinue(host, parts);
    const why = goesOn || held.some(({ msg }) => !msg._atRest) ? HELD : AT_REST;
    panel._nextTry = { reason: `${why} ${goesOn ? GO_ON : PICK}`, awaitsUser: true };
  } else if (panel._nextTry?.reason.startsWith(HELD)) panel._nextTry = null;
  host.showRest();
  return isHeld;
}

/**
 * Leaves what the user wrote to his next word, also after a restart. Cards and agents go on. `isStopped`: he had stopped
 * the chat.
 */
export function holdBack(host: ChatHost, parts: Pick<Parts, 'tasks'>, isStopped = false): void {
  for (const { msg } of host.panel.queue)
    if (!msg._automatic) msg._atRest = isStopped ? 'stopped' : (msg._atRest ?? true);
  host.saveQueue();
  tellHeld(host, parts);
}

/** Lets what was held back go on behind what the user has begun now. `since`: only what he wrote from then on. */
export function letFollow(host: ChatHost, since = 0): void {
  const rested = host.panel.queue.filter(({ msg }) => msg._atRest && msg.ts >= since);
  if (rested.length === 0) return;
  for (const { msg } of rested) delete msg._atRest;
  host.saveQueue();
}
