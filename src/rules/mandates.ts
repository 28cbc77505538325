// What the application itself enforces of a rule: the language of replies, and a review by another house.
// A rule may be a pasted document, so no pattern here may take more than linear time.
import { phrase, WORD_END, WORD_START, wholeWords } from '../base/prose.ts';
import { plain } from '../plans/objective/letters.ts';
import { ANSWERS, HOW_TO_ANSWER, NAMES_ANSWERS, NEGATED, NOW_AND_THEN } from './measures.ts';
import { madeOf, sentencesOf } from './plain-words.ts';

/** Takes nothing back of an order. */
const ASIDE = wholeWords(
  '(?:no|without|sin) (?:exceptions?|excepci[oó]n(?:es)?|asking|preguntar(?:me)?)|never skip it|aunque no te lo pida|' +
    'cada vez que|every time|(?:y|and) (?:corrige|arregla|aplica|fix|apply|address) ' +
    '(?:(?:todo )?lo que|what(?:ever)?|everything) (?:diga|encuentre|it (?:says|finds|reports))',
  'g',
);

const LANGUAGES = [
  ['ENGLISH', wholeWords('english|ingles')],
  ['SPANISH', wholeWords('spanish|espanol')],
] as const;

export type ReplyLanguage = (typeof LANGUAGES)[number][0];

/** A part of a sentence with these words alone is about all answers, not about customers, commits or variables. */
const isOfAnswers = madeOf(
  ...ANSWERS.split('|'),
  HOW_TO_ANSWER,
  'digas escribas everything output say solamente unicamente va',
);

/** Finds a language for something else: "and reports in Spanish", but not "never in Spanish". */
const ALSO_IN = phrase(`${NEGATED}(?:in|en)\\s+(?:english|ingles|spanish|espanol)`);

/** Names the language of the user, who wants another one all the same: "aunque te escriba en inglés". */
const EVEN_IF = wholeWords('(?:aunque (?:yo )?te|even if)\\s[^,:()]*', 'g');

const partsOf = (sentence: string) => sentence.split(/[,:()]/);

/** The languages that a sentence orders for all answers. What follows the order may explain it, but not limit it. */
function languagesIn(sentence: string): ReplyLanguage[] {
  const parts = partsOf(sentence.replace(ASIDE, '').replace(EVEN_IF, ''));
  const end = parts.findIndex((part) => !isOfAnswers(part));
  const [order, rest] = end < 0 ? [parts, []] : [parts.slice(0, end), parts.slice(end)];
  if (rest.some((part) => NOW_AND_THEN.test(part) || ALSO_IN.test(part))) return [];
  return LANGUAGES.flatMap(([name, language]) => (order.some((part) => language.test(part)) ? name : []));
}

/** The same of a whole rule. Behind "Write short commit messages", a mere "in English" is about those. */
function languagesOf(rule: string): ReplyLanguage[] {
  let isAlone = true;
  return sentencesOf(plain(rule)).flatMap((sentence) => {
    const languages = isAlone || NAMES_ANSWERS.test(sentence) ? languagesIn(sentence) : [];
    isAlone &&= partsOf(sentence).every(isOfAnswers);
    return languages;
  });
}

/** The one language that the rules ask replies to be in. In doubt none: the agent reads every rule anyway. */
export function replyLanguage(rules: readonly string[]): ReplyLanguage | undefined {
  const [language, another] = new Set(rules.flatMap(languagesOf));
  return another ? undefined : language;
}

const REVIEW = phrase(
  `${WORD_START}(?:(?:codex|claude)[-\\s]?review|(?:codex|claude)\\s+skill|(?:skill|habilidad)\\s+(?:de\\s+)?` +
    `(?:codex|claude))${WORD_END}`,
  'g',
);
/** Stands for the review in a sentence. */
const MARK = '#';

/** Two negations are an order: "never finish without". */
const NEVER_WITHOUT = wholeWords(
  `(?:no|not|never|nothing|nunca|jamás|\\w+n['’]t)\\s([^,:${MARK}]{0,60}?)` +
    '(?:without|until|before|skip|forget|omit|sin|hasta|antes de|saltes|olvides|omitas|dejes de)',
  'g',
);
/** What may stand between the two: the end of some work, whichever it is. */
const isAnyEnd = madeOf(
  'acabes anything code commit consider deliver des do entrega entregues finish hagas hecho me merge nada push se ship',
  'ships subas tarea task te terminada terminado termines trabajo work',
);

/** Speaks of what to do around a review, if there is one, or skips it ("pasa de", "para de"), or wants it only at times. */
const NOT_ALWAYS = phrase(
  `${WORD_START}(?:(?:before|after|when|antes de|despu[eé]s de|tras|cuando|para|pa[rs]a de)\\s+(?:(?:you|que)\\s+)?` +
    `(?:[^\\s,]+\\s+)?(?:(?:an?|the|el|la|un)\\s+)?${MARK}|when\\s(?:it\\s+is\\s+)?required)`,
);

/** A sentence of these words alone, beside the review, orders it. */
const isOrder = madeOf(
  'acabar acabes acordate acuerdate after algo antes before call cambies cambio cambios change changes check code',
  'codigo commit committing corre correr cualquier cuando dar deliver delivering delivery despues do done ejecuta',
  'ejecutar ejecutes end entrega entregar entregas execute final finish finishing get go goes haber hacer hagas hand',
  'has hay haz hecho lanza lanzar lleva make mandatory merge necesita needs obligatoria obligatorio on para pasa',
  'pasado pasar pase pases passes perform programacion programes push quiero re recorda recuerda remember required',
  'requires review revisa revisar revision run running say saying sure tarea tareas task tenes termina terminada',
  'terminado terminar termines that through tienes todos trabajo tras usa usar use utiliza when work',
);

function ordersReview(rule: string): boolean {
  return sentencesOf(rule).some((sentence) => {
    const marked = sentence.replace(REVIEW, MARK);
    if (marked === sentence) return false;
    const said = marked.replace(ASIDE, '').replace(NEVER_WITHOUT, (words, end) => (isAnyEnd(end) ? 'always' : words));
    return isOrder(said) && !NOT_ALWAYS.test(said);
  });
}

/** Whether a rule orders a review of all work. In doubt none does: the agent reads every rule anyway. */
export const mandatesReview = (rules: readonly string[]) => rules.some(ordersReview);
