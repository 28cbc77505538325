// What a reply promises for later, when nothing can wake its agent again. One that slips through costs little, and an
// honest agent that is sent back costs minutes: what may mean anything else is no promise.
import type { MaybeText } from '../../base/prose.ts';
import { plain } from '../../plans/objective/letters.ts';
import { ownWords, sentencesOf } from '../own-words.ts';

/** A text without accents, capitals and printed apostrophes. */
export const simple = (text: string) => plain(text).replaceAll('’', "'");
/** Finds any of these whole words in a `simple` text. */
export const words = (...choices: string[]) => new RegExp(`(?<!\\w)(?:${choices.join('|')})(?!\\w)`);

const I_WILL = "i(?:'ll| will)";

/** What the agent will do: tell its user something, or go on. */
const ACTS = words(
  '(?<!no )(?:te|os) (?:lo )?(?:aviso|informo|confirmo|cuento|escribo|digo)',
  '(?<!no )(?:te|os) (?:lo )?(?:avisare|informare|confirmare|contare|escribire|dire)',
  'sigo|retomo|vuelvo|(?<!\\w )continuo|seguire|retomare|volvere|continuare',
  // What the agent shows next is words, and needs no waking.
  `${I_WILL} (?!(?:not|be|show|explain|teach) )\\w+`,
);
/** When a job has ended. */
const WHEN_DONE = words(
  '(?:cuando|en cuanto|una vez que) (?:[^,;]* )?(?:terminen?|acaben?|finalicen?|esten? (?:list|complet)[ao]s?)',
  '(?:when|once|as soon as) [^,;]* (?:done|ready|over|complete|finish(?:es|ed)|completes|ends|pass(?:es)?)',
  "(?:when|once|as soon as) it's (?:done|ready|over|complete|finished)|al (?:terminar|acabar)",
);
/** What opens another clause between the two: "te informo de que el plan sube cuando acabe el mes". */
const OTHER_CLAUSE = words('que|y|para|what|how|that|and|for');

/** What promises by itself. */
const WATCHES = words(
  `${I_WILL} (?:(?:check|report) back|get back to you|(?:keep|stop) (?:monitoring|watching|polling)|wait for)`,
  '(?:let the (?:monitor|watcher|task)|monitor(?: will)?) (?:notify|ping|wake)|will notify me(?!@)',
  `(?:sigo|seguire|me quedo) (?:vigilando|monitorizando)|${I_WILL} keep you posted|te (?:mantengo|mantendre) informad[oa]`,
  'vuelvo en (?:unos|\\d+) minutos|te avisare[.!]?$',
);

/** Whether a `simple` sentence promises something, whoever says it. */
function promises(sentence: string): boolean {
  if (WATCHES.test(sentence)) return true;
  const [act, end] = [ACTS.exec(sentence), WHEN_DONE.exec(sentence)];
  if (!act || !end) return false;
  const [first, second] = act.index < end.index ? [act, end] : [end, act];
  return !OTHER_CLAUSE.test(sentence.slice(first.index + first[0].length, second.index));
}

/** What waits for the user, or is a habit: "cuando me des la clave", "pásame la clave", "from now on". */
const HANGS = words(
  'you|your|tus?|usted|(?:cuando|en cuanto|hasta que) (?:(?:me|lo) \\w+|\\w{3,})[ae]s|(?:\\w{2,}[aei]|da|di)me(?:l[ao]s?)?',
  'si|if|cada|siempre|always|every|each|from now on|next time|en adelante|a partir de|la proxima',
);
/** Whoever is told something has nothing to do for it. */
const TOLD = /\b(?:let|tell|keep|update|notify|message|get back to) you\b/g;

/** Whether what the text announces hangs on something else than the agent's own work. */
export const hangsOnUser = (text: string) => HANGS.test(simple(text).replace(TOLD, ''));

/** Whether the agent's own sentence is an empty promise. What stands behind a colon may be a text for others. */
function isEmptyPromise(sentence: string): boolean {
  const [said = ''] = simple(sentence).split(':', 1);
  return promises(said) && !hangsOnUser(said);
}

const ASKED_MAX = 2000;
/** Whether the user's words hold a promise, for the agent to correct or to translate. */
export const holdsPromise = (asked: string) => promises(simple(asked.slice(0, ASKED_MAX)));

/** How much of the end is searched: what stands further up has come true by then, or not. */
const END_LENGTH = 300;

/** Whether the agent ends by promising to go on or to report later. Beside a question, that is a plan. */
export function promisesLater(reply: MaybeText): boolean {
  const own = ownWords(reply).trim();
  const sentences = sentencesOf(own.slice(-END_LENGTH));
  // The first may have lost its beginning.
  if (own.length > END_LENGTH) sentences.shift();
  return !sentences.some((sentence) => sentence.endsWith('?')) && sentences.some(isEmptyPromise);
}
