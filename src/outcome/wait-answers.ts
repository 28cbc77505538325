// Whether a message of the user answers a wait, and what remains of it as a task.

import { firstText, textOf } from '../base/json.ts';
import { type MaybeText, phrase, WORD_END, wholeWords } from '../base/prose.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { answersChoice, UNTIL_CHOICE } from './wait-choices.ts';

/**
 * How many sentences are tried as the answer. Every try reads the message from its start, so trying each sentence of a
 * pasted log would take quadratic time.
 */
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

/**
 * Whether the text answers the wait. `bound`: the caller has tied the message to this very wait, so that even "ok" can
 * be its answer.
 */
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
