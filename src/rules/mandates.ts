// What the application itself enforces of a rule: the language of replies, and a review by another house.
// A rule may be a pasted document, so no pattern here may take more than linear time.
import { phrase, WORD_END, WORD_START, wholeWords } from '../base/prose.ts';

const LANGUAGES = [
  ['ENGLISH', 'english|inglés|ingles'],
  ['SPANISH', 'spanish|español|espanol'],
] as const;

export type ReplyLanguage = (typeof LANGUAGES)[number][0];

const LANGUAGE = LANGUAGES.map(([, words]) => words).join('|');

const THINGS =
  'docs?|documentation|files?|sources?|clients?|translations?|versions?|texts?|pages?|site|website|content|copy|' +
  'comments?|repo|folder|market|team|speaking|speakers?|words?|names?|variables?|identifiers?|labels?|strings?|keys?|' +
  'slugs?';

/** Finds the language of a thing, not of the reply: "English docs". */
const OF_A_THING = phrase(`${WORD_START}(?:${LANGUAGE})[-\\s]+(?:${THINGS})${WORD_END}`, 'g');

const NEGATED = [
  wholeWords('never|nunca|jamás|jamas|not|avoid|evita|prohibido|forbidden'),
  phrase(`n't${WORD_END}`),
  wholeWords(
    'no(?:\\s+\\S+){0,2}\\s+(?:respondas|contestes|escribas|uses|utilices|reply|respond|answer|write|debe|deben|esté|' +
      'este|estén|esten|sea|ser)',
  ),
];

function asReplyLanguage(language: string): RegExp[] {
  const named = `(?:${language})(?=$|[\\s,:)])`;
  const inNamed = `(?:(?:in|en)\\s+)?${named}`;
  return [
    `(?:respond|reply|answer|speak|write|responde|contesta|responder|escribe|habla)\\s+` +
      `(?:(?:only|always|siempre)\\s+)?${inNamed}`,
    `${WORD_START}(?:only|solo|sólo|únicamente|unicamente|always|siempre)\\s+` +
      `(?:(?:use|usa|utiliza|reply|respond|answer|write|speak|in|en)\\s*)?${inNamed}`,
    '(?:replies|responses|answers|respuestas|output|everything you (?:write|say|reply)|todo lo que (?:escribas|digas))' +
      `${WORD_END}.{0,30}${WORD_START}(?:in|en)\\s+${named}`,
    `(?:${language})\\s+` +
      `(?:only|solamente|únicamente|unicamente|replies|responses|answers|output|respuestas)${WORD_END}`,
  ].map((shape) => phrase(shape));
}

const MANDATES = LANGUAGES.map(([name, words]) => ({ name, shapes: asReplyLanguage(words) }));
const NAMES_LANGUAGE = phrase(LANGUAGE);

function languageOf(rule: string): ReplyLanguage | undefined {
  const clauses = rule
    .replace(OF_A_THING, ' ')
    .replace(/[‘’ʼ′]/g, "'")
    .split(/[.;!?\r\n]+/)
    .filter((clause) => NAMES_LANGUAGE.test(clause) && !NEGATED.some((negation) => negation.test(clause)));
  const [language, another] = MANDATES.filter(({ shapes }) =>
    clauses.some((clause) => shapes.some((shape) => shape.test(clause))),
  );
  return another ? undefined : language?.name;
}

/** The one language that the rules ask replies to be in; none when they disagree. */
export function replyLanguage(rules: readonly string[]): ReplyLanguage | undefined {
  const [language, another] = new Set(rules.flatMap((rule) => languageOf(rule) ?? []));
  return another ? undefined : language;
}

const REVIEW = wholeWords(
  '(?:codex|claude)[-\\s]?review|(?:codex|claude)\\s+skill|(?:skill|habilidad)\\s+(?:de\\s+)?(?:codex|claude)',
);

export function mandatesReview(rules: readonly string[]): boolean {
  return rules.some((rule) => REVIEW.test(rule));
}
