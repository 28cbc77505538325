// "Adelante" and its like, right after a reply that asks, are a yes to that question. They never take up an older task.
import { textOf } from '../../base/json.ts';
import { phrase, WORD_END, wholeWords } from '../../base/prose.ts';
import { errorIn } from '../../conversations/index-entry.ts';
import { hasBubble, isAnswer } from '../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { ownWords } from '../user-waits.ts';
import { writtenText } from '../wait-answers.ts';
import { isVisible, taskKey, tasksOfTurn } from './kinds.ts';

type History = readonly ChatMessage[];

const YES = phrase(
  `^(?:(?:${[
    's[ií]|vale|ok|okay|okey|claro|de acuerdo|perfecto|genial|correcto|exacto|venga|va|dale|hazlo|adelante|por favor',
    'sigue|contin[uú]a|continue|go on|go ahead|go for it|do it|yes|yep|yeah|sure|perfect|great|please',
  ].join('|')})${WORD_END}[,.;!\\s]*)+$`,
);

/** How much of a reply's end is read. What it asked further up it has gone on from. */
const END = 600;
/** Finds a question, but not the "?" of an address. */
const QUESTION = /\?(?![\w&=%])/;
const OFFER = wholeWords(
  [
    'si (?:lo )?(?:quieres|prefieres|deseas)|si te parece|cuando quieras|d[ií]me(?:lo)?|av[ií]same|conf[ií]rma(?:me|lo|melo)?',
    "let me know|tell me|say the word|just say|if you(?:['’]d| would)? (?:like|want|prefer)|whenever you",
  ].join('|'),
);

/** Ends a reply politely, and asks nothing that a yes could answer. */
const COURTESY = phrase(
  [
    '(?:¿(?:necesitas |quieres |deseas |hay )?)?algo m[aá]s\\?',
    '(?:d[ií]me|av[ií]same|cu[eé]ntame) si (?:necesitas|tienes|hay|algo)[^.!?\\n]*',
    'anything else[^.!?\\n]*\\?',
    'let me know if (?:you need|you have|there|anything|something)[^.!?\\n]*',
  ].join('|'),
  'g',
);

/** Whether the user has read the message as an answer of this chat's agent. */
export const isReply = (message: ChatMessage) => isAnswer(message) && hasBubble(message);

/** Whether the reply ends by asking its user something, or by offering to go on. */
function asks({ content, waitingForUser, _unsafe }: ChatMessage): boolean {
  if (waitingForUser) return true;
  if (_unsafe || errorIn(textOf(content))) return false;
  const end = ownWords(content).trimEnd().slice(-END).replace(COURTESY, '');
  return QUESTION.test(end) || OFFER.test(end);
}

/** Whether the message says yes to a reply, and not to a task that waits. It is a task itself once what asked is done. */
export const isYes = ({ _respondeA, _waitReplyApplied }: ChatMessage) => Boolean(_respondeA && !_waitReplyApplied);

/** The place of the last reply that the user had read when he wrote this. The message may have waited in the queue. */
function replyBefore(at: number, history: History): number {
  const { ts = Number.POSITIVE_INFINITY } = history[at] ?? {};
  return history.findLastIndex((message, place) => place < at && isReply(message) && (message.ts ?? 0) <= ts);
}

/** Whether the message follows a reply that asks. */
export function followsQuestion(message: ChatMessage, history: History): boolean {
  const reply = history[replyBefore(history.indexOf(message), history)];
  return reply !== undefined && asks(reply);
}

/**
 * Notes on a yes that no turn has taken yet what it answers: whatever looks for the tasks of its turn goes by that.
 */
export function tieYes(history: History): void {
  const at = history.findLastIndex(isVisible);
  const said = history[at];
  if (!said || said._respondeA || said._duenos || said._reviewCounts || said._taskPending === false) return;
  if (!YES.test(writtenText(said).trim())) return;
  const replyAt = replyBefore(at, history);
  const reply = history[replyAt];
  if (!reply) return;
  const worked = tasksOfTurn(history, replyAt);
  // A yes that failed is said again, be it a task itself or the word that had one go on.
  const word = history.findLast((message, place) => place < replyAt && isVisible(message));
  const wasYes = [...worked, ...(word ? [word] : [])].some(isYes);
  if (!asks(reply) && !(wasYes && worked.some(({ _taskPending }) => _taskPending))) return;
  const since = history.slice(replyAt + 1, at).filter(isVisible);
  said._respondeA = [...worked, ...since].flatMap((task) => taskKey(task) ?? []);
}
