// What can be measured of the user's rules. A model is not trusted to keep them.
import { phrase, WORD_START } from '../../base/prose.ts';
import { userAskedForLength } from './length-request.ts';
import { countWords, ownWords, wordLimitOf } from './word-limits.ts';

/** Takes the whole text up to the next quote, also without a term behind it, so that no stretch is read twice. */
const BANNED = phrase(
  `${WORD_START}(?:never|don['’]?t|do not|nunca|no)\\s+(?:use|say|mention|write|usar|digas|menciones|escribas)` +
    '[^"\'`]*(?:["\'`]([^"\'`]{2,40})["\'`])?',
  'g',
);

/** The apostrophe in "don't" quotes nothing. */
const comparable = (text: string) => text.toLowerCase().replace(/(?<=\p{L})'(?=\p{L})/gu, '’');

function bannedTermOf(rule: string): string | undefined {
  return [...comparable(rule).matchAll(BANNED)].find(([, term]) => term)?.[1];
}

/** The first breach, in the order of the rules. */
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
