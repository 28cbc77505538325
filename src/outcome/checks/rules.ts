// What can be measured of the user's rules. A model is not trusted to keep them.
import { wholeWords } from '../../base/prose.ts';
import { objetivoContable } from '../../plans/objective/detector.ts';
import { sinTilde } from '../../plans/objective/letters.ts';
import { bannedTermOf, usesTerm, wordLimitOf } from '../../rules/measures.ts';
import { protocolText } from '../visible.ts';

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
 * A request for a table, a list or the like. Agents are told that the shape which the user asks for comes first.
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
  // Counted work delivers a part of itself with each reply.
  return !KEEPS_RULE.test(text) && (requests.some((request) => request.test(text)) || objetivoContable(asked) !== null);
}

/** How many words the user would count: the signs of a list or a table are none. */
const countWords = (text: string) => (text.match(/\S+/g) ?? []).filter((word) => /[\p{L}\p{N}]/u.test(word)).length;

/** How the reply breaks the rules: the first breach, in their order. Fenced code is none of its words. */
export function nnDeterministicViolation(rules: readonly string[], text: string, asked: string): string | undefined {
  const own = protocolText(text);
  if (own.includes('@@ZUV:')) return 'leaked a @@ZUV: directive';
  const words = countWords(own);
  for (const rule of rules) {
    const most = wordLimitOf(rule);
    if (most !== undefined && words > most && !userAskedForLength(asked)) return `over ${most} words (${words})`;
    const term = bannedTermOf(rule);
    if (term && usesTerm(own, term)) return `used banned term "${term}"`;
  }
  return undefined;
}

/** Begins the issue of a reply that is true, and not as the rules want it. */
export const BREAKS_RULE = 'breaks a non-negotiable rule: ';

/** Such an issue as the user reads it. The agent gets it as it was found. */
export function breachInWords(issue: string): string {
  return issue
    .replace(BREAKS_RULE, '')
    .replace(/^over (\d+) words \((\d+)\)$/, '$2 palabras, y la regla permite $1')
    .replace(/^used banned term (".*")$/, 'dice $1');
}
