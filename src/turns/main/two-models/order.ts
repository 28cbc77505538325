// Whom the user has ordered to do what a turn works on.
import { isEnding } from '../../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { isNamed, isVisible } from '../../../outcome/tasks/kinds.ts';
import { isReply } from '../../../outcome/tasks/replies.ts';
import { writtenText } from '../../../outcome/wait-answers.ts';
import { contentOf, taskOf } from '../../transcript.ts';
import { type Asked, keepsOwn, modelsAsked } from '../../two-models/decision.ts';
import { openTaskOf } from '../prompt/open-task.ts';
import type { Turn } from '../turn.ts';

type Messages = readonly ChatMessage[];

/** The user's words: a card's begin behind the application's. */
const wordsOf = (task: ChatMessage): string =>
  task.kbCard ? contentOf(task).replace(/^[^\n]*\n\n\[\w+\] /, '') : writtenText(task);

export interface Order {
  asked: Asked;
  /** The user's words that say so. */
  words: string;
}

/** The user's message that this one goes on with: the task that it names, or what was last said on that. */
function wordBefore(message: ChatMessage, messages: Messages): ChatMessage | undefined {
  const keysOf = ({ _duenos = [], _respondeA = [] }: ChatMessage) => [..._duenos, ..._respondeA];
  const keys = keysOf(message);
  if (keys.length === 0) return undefined;
  const isOnSame = (one: ChatMessage) => isNamed(one, keys) || keysOf(one).some((key) => keys.includes(key));
  const at = messages.indexOf(message);
  return messages.findLast((one, place) => place < at && isVisible(one) && isOnSame(one));
}

const isResult = (message: ChatMessage) => isReply(message) && !isEnding(message);

/** Whether the application has the turn go on with earlier work, or tells it of something, since the user's last word. */
function drivenBy({ messages, tasks }: Turn): 'user' | 'same task' | 'other news' {
  const word = taskOf(messages);
  const since = messages.slice((word ? messages.lastIndexOf(word) : 0) + 1);
  // Right behind a steer stand a note of its own, and what the turn that it cut had done.
  const isOfSteer = (message: ChatMessage) => word?._duenos && (message === since[0] || message.toolActions);
  const isDriven = since.some((message) => message.role === 'user' && !message._shared && !isOfSteer(message));
  if (!isDriven) return 'user';
  // Whatever the note, a turn that has tasks goes on with them.
  return tasks?.length || !since.some(isResult) ? 'same task' : 'other news';
}

/**
 * Whom the user has ordered to do the turn's task. That holds for all that is said on the task later, until he orders
 * something else: who acts must not change in the middle of it.
 */
export function orderOf(turn: Turn): Order | undefined {
  const { messages, model } = turn;
  const driver = drivenBy(turn);
  if (driver === 'other news') return undefined;
  const newest = openTaskOf(turn).findLast(isVisible);
  let word = newest;
  while (word) {
    const at = messages.lastIndexOf(word);
    const words = wordsOf(word);
    const before = wordBefore(word, messages);
    const asked = modelsAsked(words, model, contentOf(messages.slice(0, at).findLast(isReply)), !!before);
    if (asked) {
      // Where both were wanted, the turn's own model acts: it needs no other to end or mend what they have answered.
      const isAnswered = word !== newest && messages.slice(at).some(isResult);
      return asked === 'other' || (driver === 'user' && !isAnswered) ? { asked, words } : undefined;
    }
    word = before && !keepsOwn(words, model) ? before : undefined;
  }
  return undefined;
}
