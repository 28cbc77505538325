// What the phones still have to be told. The chat alone tells it, so no way for a turn to end can forget them.
import { APP_NAME } from '../base/product.ts';
import { sha256OfText } from '../base/sha256.ts';
import { readUsageNote } from '../chat/usage-note.ts';
import type { NextTry } from '../conversations/live/turn.ts';
import { _esAviso, dispText, hasBubble, isCompactionNote } from '../conversations/message-kinds.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { lastIsUnanswered } from '../conversations/unanswered.ts';
import { warningsIn } from '../outcome/line-text.ts';
import { textoPintable } from '../outcome/paintable.ts';
import { claveSigue, isVisible } from '../outcome/tasks/kinds.ts';

const STANDS = `⏸ ${APP_NAME} está parado y tu mensaje espera. Escribe «continúa» para que siga.`;
const STOPPED = '⏸ Lo que se detuvo en el ordenador sigue en espera: escribe «continúa» para retomarlo.';
const GOES_ON = 'tu mensaje espera, y sigo con él en cuanto se pueda.';

/** How long an id is: as many characters as the ids of older versions had. */
const ID_DIGITS = 32;

export interface DueReply {
  /** The reply's id, the same again after a kill, so that what is sent twice arrives once. */
  id: string;
  chat: string;
  text: string;
  /** The times of the agent's words in it. */
  words: number[];
  /** Notes with its messages how much their phone was told, once the reply is certain to arrive. */
  markTold(): void;
}

/** How the whole chat stands. */
interface ChatRest {
  /**
   * Whether nothing works in it, and no note waits with which its task goes on at once. Otherwise its end may still
   * change.
   */
  isAtRest: boolean;
  /** Why an unanswered task does not go on by itself, for a chat that says so on its screen alone. */
  ending?: string;
  /** What waits, while something rests that was stopped and the user speaks on a phone alone. */
  waiting?: readonly ChatMessage[];
}

/**
 * Messages of phones, and what was said until the next request that followed an answer. A "continúa" has a stretch for
 * each task that it takes up.
 */
interface Stretch {
  asked: ChatMessage[];
  said: ChatMessage[];
  isLast?: true;
}

const isWord = (message: ChatMessage) =>
  message.role === 'assistant' && hasBubble(message) && !isCompactionNote(message);

const isAnswer = (message: ChatMessage) => !_esAviso(message);

/** Whether a phone hears it while the task still goes on. */
const isToldAtOnce = (message: ChatMessage) => _esAviso(message) || Boolean(message.waitingForUser);

function* stretchesOf(history: readonly ChatMessage[]): Generator<Stretch> {
  let stretch: Stretch = { asked: [], said: [] };
  for (const message of history) {
    if (isWord(message) && stretch.asked.length > 0) stretch.said.push(message);
    if (message._sigueNota && stretch.said.some(isAnswer)) {
      const { asked, said } = stretch;
      const until = said.at(-1)?.ts ?? 0;
      // Whoever was told of the next task had been told of this one.
      yield { asked: asked.filter(({ _tgTold = 0 }) => _tgTold <= until), said };
      stretch = { asked: asked.filter((word) => claveSigue(word) === message._sigueNota), said: [] };
    }
    if (!isVisible(message)) continue;
    if (stretch.said.some(isAnswer)) {
      yield stretch;
      stretch = { asked: [], said: [] };
    }
    if (message._tgTold !== undefined) stretch.asked.push(message);
  }
  yield { ...stretch, isLast: true };
}

/**
 * The text without the marks by which the page knows what to draw, and what its directives could not do: the chat shows
 * that in the done line.
 */
function drawnText(message: ChatMessage): string {
  const text = dispText(message);
  const notice = readUsageNote(text);
  if (notice) return `⏳ ${notice.body}`;
  const warnings = warningsIn(message.appActions ?? []).filter((warning) => !text.includes(warning));
  return [textoPintable(text), ...warnings].join('\n\n');
}

/** Whether a notice was said before. It comes again for as long as its reason lasts. */
const isRepeated = (word: ChatMessage, at: number, said: readonly ChatMessage[]) =>
  _esAviso(word) && said.findIndex((other) => drawnText(other) === drawnText(word)) < at;

/**
 * Whether a message has its answer. A question and an error are none: the rest of the task may go on behind the one,
 * and its chat from the other.
 */
const isAnswered = ({ _tgTold }: ChatMessage, said: readonly ChatMessage[]) =>
  said.some((word) => word.ts === _tgTold && isAnswer(word) && !word.waitingForUser && !word._retried);

const idOf = ({ _tgUpdateId }: ChatMessage, word: string | number | undefined) =>
  `o${sha256OfText(`${_tgUpdateId} ${word}`).slice(0, ID_DIGITS)}`;

/** What one phone is to be told. `messages`: its own. */
function replyTo(messages: ChatMessage[], news: readonly ChatMessage[], ending: string | undefined): DueReply[] {
  const text = news.map(drawnText).join('\n\n') || ending;
  const [first] = messages;
  if (!first?._tg || !text) return [];
  const words = news.flatMap(({ ts }) => ts ?? []);
  const ts = words.at(-1);
  const markTold = () => {
    for (const message of messages) message._tgTold = ts;
  };
  return [{ id: idOf(first, ts), chat: first._tg, text, words, markTold }];
}

/** Adds to a phone's first answer after a stop that what was stopped rests. So do its messages among `waiting`. */
function withStop(reply: DueReply, history: readonly ChatMessage[], waiting: readonly ChatMessage[]): DueReply {
  const isOfPhone = ({ _tg }: ChatMessage) => _tg === reply.chat;
  const words = history.filter((message) => isVisible(message) && !message._automatic);
  const sinceStop = words.slice(words.findLastIndex(({ _aside }) => !_aside) + 1);
  const said = sinceStop.filter(isOfPhone);
  if (said.length === 0 || said.some(({ _tgTold }) => _tgTold)) return reply;
  const markTold = () => {
    reply.markTold();
    for (const message of waiting.filter(isOfPhone)) if (!message._aside) message._tgTold = message.ts;
  };
  return { ...reply, text: `${reply.text}\n\n${STOPPED}`, markTold };
}

/**
 * What the phones are still to be told, in the order in which it was said. A message is answered by all that its task
 * has said when it ends, be that an error. Notices and questions are told while it goes on.
 */
export function dueReplies(
  history: readonly ChatMessage[],
  { isAtRest, ending, waiting: queue }: ChatRest,
): DueReply[] {
  const isOpen = lastIsUnanswered(history);
  const replies = [...stretchesOf(history)].flatMap(({ asked, said, isLast }) => {
    if (isLast && !isAtRest) return [];
    const goesOn = isLast && isOpen;
    const waiting = asked.filter((message) => !isAnswered(message, said));
    return [...new Set(waiting.map(({ _tg }) => _tg))].flatMap((chat) => {
      const messages = waiting.filter(({ _tg }) => _tg === chat);
      const told = said.findLastIndex(({ ts }) => messages.some(({ _tgTold }) => _tgTold === ts));
      // What was said before a notice goes along: later only what follows is told.
      const untilNow = goesOn ? said.findLastIndex(isToldAtOnce) : said.length;
      const isNews = (word: ChatMessage, at: number) =>
        at > told && at <= untilNow && (goesOn ? isToldAtOnce(word) || !word._retried : isAnswer(word));
      const news = said.filter((word, at) => isNews(word, at) && !isRepeated(word, at, said));
      return replyTo(messages, news, goesOn ? ending : undefined);
    });
  });
  const isFirst = ({ chat }: DueReply, at: number) => replies.findIndex((reply) => reply.chat === chat) === at;
  return replies.map((reply, at) => (queue && isFirst(reply, at) ? withStop(reply, history, queue) : reply));
}

/** A phone has none of the chat's buttons, and not every word from there lifts a stop. */
const saidToPhone = (reason: string) =>
  reason
    .replace('pulsa «↑ dirigir ahora» en', 'envía otra vez')
    .replace('Pulsa «↑ dirigir ahora» en', 'Envía otra vez')
    .replace('escribas algo', 'escribas «continúa»');

/**
 * The notices that messages wait in a chat that rests, one for each phone that has heard nothing of its own yet.
 * `rest`: why, when the chat says so. `patient`: the messages of which a phone knows that they go on by themselves. It
 * hears of them once more when they do not, such as after a stop.
 */
export function restReplies(
  messages: readonly ChatMessage[],
  rest: NextTry | null | undefined,
  patient: WeakSet<ChatMessage>,
): DueReply[] {
  const goesOn = rest && !rest.awaitsUser;
  const text = !rest ? STANDS : goesOn ? `⏳ ${rest.reason} — ${GOES_ON}` : `⏸ ${saidToPhone(rest.reason)}`;
  const untold = messages.filter((message) => message._tgTold === 0 && !(goesOn && patient.has(message)));
  return [...new Set(untold.map(({ _tg }) => _tg))].flatMap((chat) => {
    const [first, ...more] = untold.filter(({ _tg }) => _tg === chat);
    if (!first || !chat) return [];
    const markTold = () => {
      for (const message of [first, ...more]) {
        if (goesOn) patient.add(message);
        // No answer has that time, so all that answers them is still to be told.
        else message._tgTold = message.ts;
      }
    };
    return [{ id: idOf(first, goesOn ? 'wait' : 'rest'), chat, text, words: [], markTold }];
  });
}
