// Whether a message of the user answers a wait, and what remains of it as a task.
import { firstText, textOf } from '../base/json.ts';
import { type MaybeText, phrase, WORD_END, WORD_START, wholeWords } from '../base/prose.ts';
import type { ChatMessage } from '../conversations/records.ts';

// The answer to "I cannot continue until you choose between this and that".

const UNTIL_CHOICE = /(?:until you choose|hasta que elijas)([^.!?]*)/i;

const FREE_CHOICE_MAX = 200;
const CONTINUE_WORDS = ['continue', 'done', 'sigue', 'hecho', 'listo', 'go ahead', 'adelante'];
const FILLER = wholeWords('between|among|one of|either|options?|entre|opci[oó]n(?:es)?', 'g');
const ANNOUNCEMENT = /^(?:the answer is|la respuesta es)\s+/i;
const AT_WORD_START = phrase(WORD_START, 'y');
const AT_WORD_END = phrase(WORD_END, 'y');

function unquoted(text: string): string {
  return text.replace(/^[\s"'“”]+|(?<![\s"'“”])[\s"'“”]+$/g, '');
}

function choicesOf(reason: string): string[] {
  return (UNTIL_CHOICE.exec(reason)?.[1] ?? '')
    .replace(FILLER, '')
    .split(/\s(?:or|and|o|y)\s|[,/|;]/i)
    .map((choice) => unquoted(choice).toLowerCase())
    .filter(Boolean);
}

function chosenIn(answer: string): string {
  return answer
    .replace(ANNOUNCEMENT, '')
    .replace(/^(?:use|choose|select|elige|usa)\s+/i, '')
    .replace(/^(?:option|opci[oó]n)\s+/i, '')
    .replace(/(?<![.!?])[.!?]+$/, '')
    .trim()
    .toLowerCase();
}

function withoutArticle(text: string): string {
  return text.replace(/^(?:the|el|la)\s+/, '');
}

function saysSomething(chosen: string): boolean {
  return chosen !== '' && !CONTINUE_WORDS.includes(chosen);
}

function holdsAt(edge: RegExp, text: string, index: number): boolean {
  edge.lastIndex = index;
  return edge.test(text);
}

function hasWords(choice: string, words: string): boolean {
  for (let at = choice.indexOf(words); at >= 0; at = choice.indexOf(words, at + 1)) {
    if (holdsAt(AT_WORD_START, choice, at) && holdsAt(AT_WORD_END, choice, at + words.length)) return true;
  }
  return false;
}

function answersChoice(answer: string, reason: string, bound: boolean): boolean {
  const choices = choicesOf(reason).map((choice) => unquoted(withoutArticle(choice)));
  const chosen = chosenIn(answer);
  if (choices.length < 2) {
    return (bound || ANNOUNCEMENT.test(answer)) && saysSomething(chosen) && chosen.length <= FREE_CHOICE_MAX;
  }
  const name = withoutArticle(chosen);
  if (!saysSomething(name)) return false;
  if (bound || choices.includes(name)) return true;
  return choices.filter((choice) => choice.startsWith(name) || hasWords(choice, name)).length === 1;
}

/** Every try reads the message from its start, so trying each sentence of a pasted log would take quadratic time. */
const ANSWER_SENTENCES_MAX = 16;

const UNTIL_SIGN_IN = /until you sign in|hasta que inicies sesi[oó]n/i;
const UNTIL_EMAIL = /until you provide[^.]{0,80}email/i;
const UNTIL_PROJECT = /until you provide the project name|hasta que proporciones el nombre del proyecto/i;
const UNTIL_TOLD = /until you (?:answer|provide)|hasta que (?:respondas|proporciones)/i;
const PERSONAL = wholeWords('age|identity|edad|identidad');

const STATEMENT = '^(?:the answer is|here is|aqu[ií] est[aá]|aqu[ií] tienes|la respuesta es)';
const ANNOUNCES = phrase(`${STATEMENT}${WORD_END}`);
const ANNOUNCES_NOTHING = phrase(`${STATEMENT}${WORD_END}[\\s\\p{P}]*?(?:[.!?;]\\s|\\n|$)`);
const ANNOUNCES_SOMETHING = phrase(`${STATEMENT}\\s+\\S`);
const SIGNED_IN = /^(?:I (?:have )?signed in|(?:ya )?(?:he iniciado|inici[eé]) sesi[oó]n)[.!]?$/i;
const VERIFIED = /^(?:(?:I (?:have )?)?verified|verificado)[.!]?$/i;
const VERIFIED_MINE = phrase(
  '^(?:done[,! ]+)?(?:I (?:have )?verified my (?:age|identity)' +
    `|ya (?:he verificado|verifiqu[eé]) mi (?:edad|identidad))${WORD_END}`,
);
const EMAIL = /^[^\s@]+@(?=[^\s@]+$).+\../;
const PROJECT = /^(?:project|proyecto)\s+[a-z0-9][\w\s.-]{0,79}[.!]?$/i;

/** `bound`: the caller has tied the message to this very wait, so that even "ok" can be its answer. */
export function resume(text: MaybeText, reason: MaybeText = '', bound = false): boolean {
  const answer = (text ?? '').trim();
  const asked = reason ?? '';
  if (ANNOUNCES_NOTHING.test(answer)) return false;
  if (UNTIL_SIGN_IN.test(asked)) return SIGNED_IN.test(answer);
  const personal = PERSONAL.test(asked);
  if (personal && VERIFIED_MINE.test(answer)) return true;
  if (VERIFIED.test(answer)) return personal;
  if (UNTIL_EMAIL.test(asked) && EMAIL.test(answer)) return true;
  if (UNTIL_CHOICE.test(asked)) return answersChoice(answer, asked, bound);
  if (UNTIL_PROJECT.test(asked) && PROJECT.test(answer)) return true;
  if (UNTIL_TOLD.test(asked) && ANNOUNCES.test(answer)) return true;
  if (personal) return false;
  return (bound && answer !== '') || ANNOUNCES_SOMETHING.test(answer);
}

/** What follows the shortest run of sentences that answers the wait; null when none does. */
export function resumeParts(text: MaybeText, reason: MaybeText = '', bound = false): { task: string } | null {
  const message = (text ?? '').trim();
  let tries = 0;
  for (const { 0: boundary, index } of message.matchAll(/(?:[.!?;]\s|\n)\s*/g)) {
    if (++tries > ANSWER_SENTENCES_MAX) break;
    const end = index + boundary.length;
    if (resume(message.slice(0, end), reason, bound)) return { task: message.slice(end) };
  }
  return resume(message, reason, bound) ? { task: '' } : null;
}

export function writtenText(message: ChatMessage | null | undefined): string {
  return firstText(message?.text, message?.content);
}

/**
 * The task that a message gives. Of one that answered a wait, that is only what follows the answer, as long as the
 * message still ends with it.
 */
export function taskText(message: ChatMessage | null | undefined): string {
  if (!message?._waitReplyApplied || message._waitReplyOnly) return writtenText(message);
  const rest = message._waitReplyTask;
  if (typeof rest !== 'string' || !rest.trim()) return writtenText(message);
  const stillThere = [message.text, message.content].some((written) => textOf(written).trimEnd().endsWith(rest));
  return stillThere ? rest : writtenText(message);
}
