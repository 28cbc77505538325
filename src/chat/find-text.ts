// What a search matches.
import { literally } from '../base/prose.ts';

/** The longest query. A pattern of any length could not be compiled. */
export const QUERY_MAX = 1000;

export const NO_MATCHES = 'No matches';

/** The query as it stands, in any letter case. */
export const patternOf = (query: string) => new RegExp(literally(query.slice(0, QUERY_MAX)), 'giu');

export function countMatches(text: string, pattern: RegExp): number {
  let count = 0;
  pattern.lastIndex = 0;
  while (pattern.test(text)) count++;
  return count;
}
