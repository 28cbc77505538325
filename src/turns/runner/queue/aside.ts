// What the user writes on his phone after he has stopped the chat at his computer. It is answered alone, and what he has
// stopped rests until he says "continue", or goes on at the computer.
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { esSoloSigue, isVisible } from '../../../outcome/tasks/kinds.ts';
import { replyBefore } from '../../../outcome/tasks/replies.ts';
import { tieYes } from '../../../outcome/tasks/yes.ts';
import { hasOpenTask, isIdle } from '../chat-state.ts';
import type { Parts } from '../parts.ts';
import { canContinue } from './order.ts';

type Chat = Pick<ChatHost, 'panel' | 'history'>;

const isWord = (message: ChatMessage) => isVisible(message) && !message._automatic;

/** Whether the user has only spoken on a phone since he stopped the chat. */
export function isAside({ panel, history }: Chat): boolean {
  const waiting = panel.queue.findLast(({ msg }) => isWord(msg) && !msg._atRest)?.msg;
  return Boolean((waiting ?? history().findLast(isWord))?._aside);
}

/**
 * Whether all that he has said there is answered. What is left is what he has stopped, such as the cards of a turn: nothing
 * has that go on by itself.
 */
export const isAsideOver = (host: ChatHost): boolean => isAside(host) && isIdle(host) && !hasOpenTask(host);

/** Whether a "continue" is for what rests. Right after a question it is a yes to that. */
function takesUp(message: ChatMessage, { panel, history }: Chat): boolean {
  if (!esSoloSigue(message)) return false;
  const { _tg, content } = message;
  const isOfPhone = (one: ChatMessage) => _tg !== undefined && one._tg === _tg;
  const said = history().filter(isOfPhone);
  const before = said.at(-1);
  const shown = replyBefore(message, history());
  /** Whether "continúa" is for a message that waits: its phone was told so, or has shown no reply since. */
  const isMeant = (one: ChatMessage) => Boolean(one._tgTold) || replyBefore(one, history()) === shown;
  // A phone is told "continúa" below its first answer after a stop, and when its messages wait.
  const isTold = before?._aside ? !said.at(-2)?._aside : panel.queue.some(({ msg }) => isOfPhone(msg) && isMeant(msg));
  const isThatWord = /contin/i.test(content);
  if (isThatWord && isTold) return true;
  // "Adelante" may be a yes, too, where nobody knows what the phone shows.
  if (!isThatWord && before && !shown) return false;
  // After several questions it is for the last answer. The computer shows those of every phone.
  const [earlier, last] = (_tg === undefined ? history().filter(isWord) : said).slice(-2);
  if (!isThatWord && earlier?._aside && last?._aside && !last._taskPending) return false;
  const tied = { ...message };
  tieYes([...history(), tied]);
  return esSoloSigue(tied);
}

/** Whether the phone was told to write "continúa" for its messages to go on, and that still holds. */
const isAsToldToWait = (message: ChatMessage, host: ChatHost, parts: Pick<Parts, 'tasks'>) =>
  message._tg !== undefined &&
  esSoloSigue(message) &&
  host.panel.queue.some(({ msg }) => msg._tg === message._tg && msg._tgTold) &&
  canContinue(host, parts);

/**
 * Marks a message that comes while something rests that was stopped. What the stop has left in the queue waits on behind
 * a phone's, also after a restart. `wasStopped`: the chat stands still.
 */
export function setAside(message: ChatMessage, host: ChatHost, wasStopped: boolean, parts: Pick<Parts, 'tasks'>): void {
  const { queue } = host.panel;
  const isHeld = () =>
    queue.some(({ msg }) => msg._atRest === 'stopped') ||
    (wasStopped && (queue.length > 0 || canContinue(host, parts)));
  if (!isAside(host) && !(message._tg && isHeld())) {
    if (isAsToldToWait(message, host, parts)) message._aside = false;
    return;
  }
  if (takesUp(message, host)) {
    const last = host.history().findLast(isWord);
    // What he has said since the stop comes first, if that is still to be done.
    if (!last?._aside || !last._taskPending) message._aside = false;
  } else if (message._tg) {
    message._aside = true;
    if (!wasStopped) return;
    for (const { msg } of queue) msg._atRest = 'stopped';
    host.saveQueue();
  }
}
