// What can be measured of the user's rules. A model is not trusted to keep them.
import { phrase, WORD_START, wholeWords } from '../../base/prose.ts';
import { sinTilde } from '../../plans/objective/letters.ts';
import { limit, protocolText, visible } from '../visible.ts';

/** A pattern for what stands between two words of a sentence: at most so many characters. */
const within = (most: number) => `(?!\\w)[^.!?\\n]{0,${most}}(?<!\\w)`;

const KEEPS_RULE = wholeWords(
  `(?:no|nunca|jamas|don['’]?t|do not|never|without|sin)${within(20)}(?:saltes?|saltarte|ignores?|ignorar|olvides|` +
    'omitas|skip|forget|disregard|override|bypass|exceed|pasarte|excedas)',
);
const WANTS_MORE = wholeWords(
  [
    'at length|in (?:more )?detail|detailed|full explanation|explain fully|long answer|longer(?: answer)?|more detail',
    'extensive|elaborate|expand|no limit|without limit',
    'mas (?:largo|extenso|detalle)|expande|en detalle|detallad\\w*|sin limite|extenso|largamente',
  ].join('|'),
);
const NAMES_LENGTH = wholeWords(
  '(?:dame(?:lo)?|escribe(?:me)?|responde(?:me)?|contesta(?:me)?|resume(?:lo|me)?|hazlo|ponlo|quiero|necesito|give me|' +
    `write|answer|reply|make it|i want|in|en|de|hasta|up to|no more than|max(?:imo)?)${within(30)}` +
    '\\d{2,4}\\s*(?:palabras|words)',
);
const LIFTS_RULE = wholeWords(
  `(?:saltate|salta|ignora|olvida|omite|sin respetar|skip|ignore|forget|disregard|override|bypass)${within(40)}` +
    `(?:limite|palabras|words|regla|rule|non.?negotiable|no.?negociable)|no me limites|don['’]?t limit`,
);
/**
 * A request for a table, a list or the like, of which a cut would leave nothing. Agents are told that the shape which
 * the user asks for comes first.
 */
const WANTS_SHAPE = wholeWords(
  '(?:en|con|como|dame|haz(?:me)?|quiero|in|with|as|give me|make(?: me)?|write(?: me)?) (?:(?:una|los|an?|the) )?' +
    '(?:tabla|lista|vinetas|pasos|puntos|apartados|(?:(?:numbered|bullet) )?(?:table|list|steps|points)|bullets|headings)|' +
    'paso a paso|step by step',
);

/** Whether a message of the user asks for a long answer, which lifts the word limits of the rules for that turn. */
function userAskedForLength(asked: string): boolean {
  const text = sinTilde(asked);
  const requests = [WANTS_MORE, NAMES_LENGTH, LIFTS_RULE, WANTS_SHAPE];
  return !KEEPS_RULE.test(text) && requests.some((request) => request.test(text));
}

/** The words before a number that is itself too much. */
const BELOW = ['under', 'below', 'less than', 'fewer than', 'shorter than', 'menos de', 'inferior a'];
const AT_MOST =
  'within|up to|no longer than|not exceed(?:ing)?|max(?:imum|imo)?|no more than|at most|no mas de|hasta|≤|<=';
/** Keeps out "no less than 50 words", which is a minimum. */
const NEGATED = '(?<!\\b(?:no|not|never|nunca|jamas)\\s)';
const MAX_WORDS = phrase(`(${NEGATED}(?:${BELOW.join('|')})|${AT_MOST})\\s*(\\d{1,4})\\s*(?:words|palabras)`);

const countWords = (text: string) => text.match(/\S+/g)?.length ?? 0;

function wordLimitFrom(keyword: string, number: string): number {
  return Math.max(Number(number) - (BELOW.includes(keyword) ? 1 : 0), 0);
}

/** The most words that a rule allows. Nothing for one that sets no maximum. */
function wordLimitOf(rule: string): number | undefined {
  const [, keyword, number] = MAX_WORDS.exec(sinTilde(rule).toLowerCase()) ?? [];
  return keyword && number ? wordLimitFrom(keyword, number) : undefined;
}

/** The longest reply that the rules allow: the smallest of their limits that leaves a word, or 0 for none. */
function activeWordLimit(rules: readonly string[]): number {
  const limits = rules.map((rule) => wordLimitOf(rule) ?? 0).filter((words) => words > 0);
  return limits.length > 0 ? Math.min(...limits) : 0;
}

export function enforceWordLimit(text: string, asked: string, rules: readonly string[]): string {
  const most = activeWordLimit(rules);
  const isOver = most > 0 && countWords(visible(text)) > most && !userAskedForLength(asked);
  return isOver ? limit(text, most) : text;
}

/**
 * The reply without what it quotes, which is no claim of its own. A cut leaves one line, on which a fence no longer
 * counts as one.
 */
export const ownWords = (text: string) => protocolText(text).replace(/```.*?(?:```|$)/gs, ' ');

/**
 * Finds the term that a rule bans. Takes the whole text up to the next quote, also without a term behind it, so that no
 * stretch is read twice.
 */
const BANNED = phrase(
  `${WORD_START}(?:never|don['’]?t|do not|nunca|no)\\s+(?:use|say|mention|write|usar|digas|menciones|escribas)` +
    '[^"\'`]*(?:["\'`]([^"\'`]{2,40})["\'`])?',
  'g',
);

/** The text in lower case, and the apostrophe in "don't" as a sign that quotes nothing. */
const comparable = (text: string) => text.toLowerCase().replace(/(?<=\p{L})'(?=\p{L})/gu, '’');

function bannedTermOf(rule: string): string | undefined {
  return [...comparable(rule).matchAll(BANNED)].find(([, term]) => term)?.[1];
}

/** How the reply breaks the rules: the first breach, in their order. */
export function nnDeterministicViolation(rules: readonly string[], text: string, asked: string): string | undefined {
  if (ownWords(text).includes('@@ZUV:')) return 'leaked a @@ZUV: directive';
  const words = countWords(text);
  for (const rule of rules) {
    const most = wordLimitOf(rule);
    if (most !== undefined && words > most && !userAskedForLength(asked)) return `over ${most} words (${words})`;
    const term = bannedTermOf(rule);
    if (term && comparable(text).includes(term)) return `used banned term "${term}"`;
  }
  return undefined;
}
