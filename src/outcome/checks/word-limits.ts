// The longest reply that the user's rules allow.
import { phrase } from '../../base/prose.ts';
import { sinTilde } from '../../plans/objective/letters.ts';
import { limit, protocolText, visible } from '../visible.ts';
import { userAskedForLength } from './length-request.ts';

/** The words before a number that is itself too much. */
const BELOW = ['under', 'below', 'less than', 'fewer than', 'shorter than', 'menos de', 'inferior a'];
const AT_MOST =
  'within|up to|no longer than|not exceed(?:ing)?|max(?:imum|imo)?|no more than|at most|no mas de|hasta|≤|<=';
/** "No less than 50 words" is a minimum. */
const NEGATED = '(?<!\\b(?:no|not|never|nunca|jamas)\\s)';
const MAX_WORDS = phrase(`(${NEGATED}(?:${BELOW.join('|')})|${AT_MOST})\\s*(\\d{1,4})\\s*(?:words|palabras)`);

export const countWords = (text: string) => text.match(/\S+/g)?.length ?? 0;

function wordLimitFrom(keyword: string, number: string): number {
  return Math.max(Number(number) - (BELOW.includes(keyword) ? 1 : 0), 0);
}

/** Nothing for a rule that sets no maximum. */
export function wordLimitOf(rule: string): number | undefined {
  const [, keyword, number] = MAX_WORDS.exec(sinTilde(rule).toLowerCase()) ?? [];
  return keyword && number ? wordLimitFrom(keyword, number) : undefined;
}

/** The smallest one that leaves a word; 0 for none. */
function activeWordLimit(rules: readonly string[]): number {
  const limits = rules.map((rule) => wordLimitOf(rule) ?? 0).filter((words) => words > 0);
  return limits.length > 0 ? Math.min(...limits) : 0;
}

export function enforceWordLimit(text: string, asked: string, rules: readonly string[]): string {
  const most = activeWordLimit(rules);
  const isOver = most > 0 && countWords(visible(text)) > most && !userAskedForLength(asked);
  return isOver ? limit(text, most) : text;
}

/** What the reply quotes is not its own claim. A cut leaves one line, on which a fence no longer counts as one. */
export const ownWords = (text: string) => protocolText(text).replace(/```.*?(?:```|$)/gs, ' ');
