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

const REVIEW =
  '(?:(?:codex|claude)[-\\s]?review|(?:codex|claude)\\s+skill|(?:skill|habilidad)\\s+(?:de\\s+)?(?:codex|claude))' +
  WORD_END;
const NAMES_REVIEW = phrase(WORD_START + REVIEW);

/** Two negations are an order: "never finish without". */
const NEVER_WITHOUT = wholeWords(
  "(?:no|not|never|nothing|nunca|jamás|nada|\\w+n['’]t)\\s[^,:]{0,60}?" +
    '(?:without|until|before|skip|forget|omit|sin|hasta|antes de|salt\\w+|olvid\\w+|omit\\w+|dejes de)',
  'g',
);

const DO =
  'call|do|execute|launch|pass|perform|run|use|ejecuta|hacer|hagas|haz|lanza|lanzar|pasa|pásale|pasar|pases|usa|usar|' +
  'utiliza|utilizar';
/** What may stand between such a verb and the review. */
const BETWEEN =
  'an?|the|your|work|everything|it|with|through|to|also|always|running|el|la|una?|tu|trabajo|todo|con|por|lo|también|' +
  `siempre|antes|haber|pasado|${DO}`;
/** What may follow: nothing that wants it for some work alone, or now and then. */
const BEHIND =
  '(?:$|[^\\w\\s]|(?:and|after|always|at the end|before|is mandatory|is required|mandatory|passes|passing|required|' +
  'to (?:check|review)|when|al|antes|cuando|después|obligatori[ao]|para (?:comprobar|revisar)\\w*|previo|siempre|tras|y|' +
  `(?:for|in|on|en|para) (?:all|any|each|every|cada|tod[ao]s?))${WORD_END})`;
const ORDERS_REVIEW = phrase(
  `(?:^\\W*(?:(?:an?|the|el|un)\\s+)?|${WORD_START}(?:${DO}|always|check|finish|must|needs?|requires?|review|siempre|acaba|` +
    `debe|exige|lleva|necesita|quiero|revisa|termina)\\s+(?:(?:${BETWEEN})\\s+){0,5})${REVIEW}\\s*${BEHIND}`,
);

/** In front of a review, one of these forbids or allows it, or wants it for some work alone. */
const NO_ORDER = phrase(
  [
    `${WORD_START}(?:no|not|never|nothing|\\w+n['’]t|without|avoid|skip|stop|instead|may|might|can|could|I|we|ni|nunca|` +
      `jamás|nada|sin|evita|salta|olvida|deja de|en vez|en lugar|pued\\w+|podr\\w+|yo)${WORD_END}`,
    '^\\W*(?:for|in|on|en|para)\\s+(?!(?:all|any|each|every|cada|tod[ao]s?)\\s)',
    // "Tell me before running it".
    '(?:before|antes de)\\s+(?:you\\s+)?\\S+\\s+(?:(?:an?|the|el|la|un)\\s+)?$',
  ].join('|'),
);
/** Wants the review now and then, wherever it stands. */
const NOW_AND_THEN = wholeWords(
  [
    '(?<!even )if|unless|except|only|optional|on (?:request|demand)|permission|forbidden|myself',
    "(?:when|whenever|once)(?! (?:you (?:finish|are done|have finished)|you['’]re done|done|finished))",
    'si|salvo|excepto|a menos|a no ser|s[oó]lo|solamente|únicamente|opcional|bajo demanda|a petición|permiso|prohibido',
    'cuando(?! (?:termines|acabes|hayas (?:terminado|acabado)))',
    '(?<!sin |without )(?:asking|preguntarme)|ask me|pregúntame',
  ].join('|'),
);

/** Begins a sentence that takes something back of the one before. */
const TAKES_BACK = phrase(`^\\s*(?:but|except|only|unless|excepto|pero|salvo|s[oó]lo)${WORD_END}`);

function ordersReview(rule: string): boolean {
  const sentences = rule.split(/[.;!?\r\n]+/);
  return sentences.some((sentence, at) => {
    if (!NAMES_REVIEW.test(sentence)) return false;
    const next = sentences[at + 1] ?? '';
    const said = (TAKES_BACK.test(next) ? sentence + next : sentence).replace(NEVER_WITHOUT, (words) =>
      NAMES_REVIEW.test(words) ? words : 'always',
    );
    const [before = ''] = said.split(NAMES_REVIEW, 1);
    return ORDERS_REVIEW.test(said) && !NO_ORDER.test(before) && !NOW_AND_THEN.test(said);
  });
}

/** Whether a rule orders a review of all work. In doubt none does: the agent reads every rule anyway. */
export const mandatesReview = (rules: readonly string[]) => rules.some(ordersReview);
