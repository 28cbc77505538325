// Whether a message of the user answers a wait, and what remains of it as a task.

import { firstText, textOf } from '../base/json.ts';
import { type MaybeText, phrase, WORD_END } from '../base/prose.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { ANNOUNCEMENT, answersChoice, UNTIL_CHOICE } from './wait-choices.ts';

/**
 * How many sentences are tried as the answer. Every try reads the message from its start, so trying each sentence of a
 * pasted log would take quadratic time.
 */
const ANSWER_SENTENCES_MAX = 16;

const UNTIL_SIGN_IN = /until you sign in|hasta que inicies sesi[oó]n/i;
const UNTIL_EMAIL = /until you provide[^.]{0,80}email/i;
const UNTIL_TOLD = /until you (?:answer|provide)|hasta que (?:respondas|proporciones)/i;
const UNTIL_PROJECT = /until you provide the project name|hasta que proporciones el nombre del proyecto/i;

/**
 * Finds a check of age or identity by a service, which the user passes elsewhere. How old somebody is, or which identity
 * a brand or a commit gets, is a question like any other.
 */
const CHECK = phrase(
  [
    'verif[^.!?]{0,90}(?:your (?:age|identity)|(?:tu|la|su) (?:edad|identidad))',
    '(?:your (?:age|identity)|tu (?:edad|identidad))[^.!?]{0,90}verif\\p{L}*',
    '(?:age|identity) verification',
    'verificaci[oó]n de (?:edad|identidad)',
  ]
    .map((named) => `(?:${named})${WORD_END}(?! (?:del?|visual|gr[aá]fica|corporativa)${WORD_END})`)
    .join('|'),
);

/** Finds a sentence that wants to be told something about such a check, such as by which service it is to be made. */
const ABOUT_CHECK = phrase(
  [
    '^(?:which|what|how|should I|choose|elige)',
    '^(?:tell me|dime)(?! (?:when|once|cu[aá]ndo))',
    'until you (?:answer|provide|choose)|hasta que (?:respondas|proporciones|elijas)',
  ]
    .map((words) => `(?:${words})${WORD_END}`)
    .concat('\\?$')
    .join('|'),
);
/** Finds a question that only asks politely for the check itself. */
const ASKS_KINDLY = phrase(`(?:can|could|would|will) you (?:please )?verify|(?:puedes|podr[ií]as) verificar`);

const STATEMENT = '^(?:the answer is|here is|aqu[ií] est[aá]|aqu[ií] tienes|la respuesta es)';
const ANNOUNCES = phrase(`${STATEMENT}${WORD_END}`);
const ANNOUNCES_NOTHING = phrase(`${STATEMENT}${WORD_END}[\\s\\p{P}]*?(?:[.!?;]\\s|\\n|$)`);
const ANNOUNCES_SOMETHING = phrase(`${STATEMENT}\\s+\\S`);
const SIGNED_IN = /^(?:I (?:have )?signed in|(?:ya )?(?:he iniciado|inici[eé]) sesi[oó]n)[.!]?$/i;
/** The small words around the one that tells. */
const AROUND =
  "(?:(?:I|it|all)(?:['’](?:ve|m|s))?|is|have|just|my|myself|the|yes|ok|done|ready|age|identity|verification|now|thanks" +
  '|s[ií]|vale|ya|todo|he|me|l[oa]|est[aá]|estoy|tengo|acabo|de|mi|hech[oa]|list[oa]|edad|identidad|verificaci[oó]n|gracias)';
const ENDS = `(?: ${AROUND}){0,4}\\s*(?:[.,;:!]|$)`;
/** By which document. "Verificado con el cliente" or "en el móvil" tells of something else. */
const BY =
  '(?: (?:con|by|with) (?:el|la|mi|my|the) (?:DNI|NIE|pasaporte|carn[eé]t?|permiso|tarjeta|ID|passport' +
  '|(?:driving )?licen[cs]e|card)(?: de (?:conducir|identidad))?)?';
/** Says that the user has done what only he could do. The count keeps a long text of such words from taking long. */
const says = (done: string) => phrase(`^(?:${AROUND}[\\s,.:!]+){0,9}(?:${done})`);
const SAYS_VERIFIED = says(
  `(?:verified|verificad[oa]|verifiqu[eé]|(?<=acabo de )verificar(?:l[oa]|me)?)` +
    `(?:(?: ${AROUND})?${BY}${ENDS}| (?:my|the|mi|la) (?:age|identity|edad|identidad)${WORD_END})`,
);
const SAYS_DONE = says(
  '(?:done|ready|finished|completed?|passed|set|did' +
    `|hech[oa]|list[oa]|hice|hacerl[oa]|terminado|completad[oa]|pasado|ya est[aá])${ENDS}|ya[.!]?$`,
);
/** Finds what only ends a message: "¡Muchas gracias!", "Continúa." */
const ASKS_NOTHING = phrase(
  '^[\\s\\p{P}]*(?:(?:muchas |mil )?gracias|thanks|thank you|adelante|sigue|contin[uú]a|continue|go on)[\\s\\p{P}]*$',
);
const EMAIL = /^[^\s@]+@(?=[^\s@]+$).+\../;
const PROJECT = /^(?:project|proyecto)\s+[a-z0-9][\w\s.-]{0,79}[.!]?$/i;

/** Whether the user has to pass a check elsewhere. Only his word that he has answers that, whenever he says it. */
export const asksForCheck = (reason: MaybeText): boolean =>
  (reason ?? '')
    .split(/(?<=[.!?])\s+|\n/)
    .some((sentence) => CHECK.test(sentence) && (!ABOUT_CHECK.test(sentence.trim()) || ASKS_KINDLY.test(sentence)));

/**
 * Whether the text answers the wait. `bound`: the caller has tied the message to this very wait. Then it is the answer
 * whatever it says, and only a check has to have been passed.
 */
export function resume(text: MaybeText, reason: MaybeText = '', bound = false): boolean {
  const answer = (text ?? '').trim();
  const asked = reason ?? '';
  // What an announcement brings may be a file, or stand on the next line.
  if (answer === '' || (!bound && ANNOUNCES_NOTHING.test(answer))) return false;
  if (asksForCheck(asked)) return SAYS_VERIFIED.test(answer) || (bound && SAYS_DONE.test(answer));
  if (bound) return true;
  if (UNTIL_SIGN_IN.test(asked)) return SIGNED_IN.test(answer);
  if (UNTIL_EMAIL.test(asked) && EMAIL.test(answer)) return true;
  if (UNTIL_CHOICE.test(asked)) return answersChoice(answer, asked);
  if (UNTIL_PROJECT.test(asked) && PROJECT.test(answer)) return true;
  if (UNTIL_TOLD.test(asked) && ANNOUNCES.test(answer)) return true;
  return ANNOUNCES_SOMETHING.test(answer);
}

/**
 * What follows the answer as a task of its own; null when the message is no answer. One that is tied to the wait is all
 * answer, such as "Sí. Bórralos.", unless it begins with "La respuesta es".
 */
export function resumeParts(text: MaybeText, reason: MaybeText = '', bound = false): { task: string } | null {
  const message = (text ?? '').trim();
  const isAllAnswer = bound && !ANNOUNCEMENT.test(message);
  let tries = 0;
  for (const { 0: boundary, index } of message.matchAll(/(?:[.!?;]\s|\n)\s*/g)) {
    if (++tries > ANSWER_SENTENCES_MAX) break;
    const end = index + boundary.length;
    if (!resume(message.slice(0, end), reason, isAllAnswer)) continue;
    const rest = message.slice(end);
    return { task: isAllAnswer || ASKS_NOTHING.test(rest) ? '' : rest };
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
