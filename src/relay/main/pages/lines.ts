// Records for a model that reads them as data: each is JSON on one line, cut until it fits.
import { MENTION_SIGN } from '../../../agents/mentions.ts';
import { escaped } from '../../../base/json.ts';

const LINE_BREAKS = /[\u0085\u2028\u2029]/g;
const MENTIONS = new RegExp(MENTION_SIGN, 'g');

const QUOTED_PATH_MAX = 1200;
const PATH_END = 600;

/**
 * A value as JSON on one line. Nothing in it looks like the end of a line, nor to `claude` like the name of a file that
 * it should read.
 */
export function js(value: unknown): string {
  return JSON.stringify(value).replace(LINE_BREAKS, escaped).replace(MENTIONS, escaped);
}

export function rj(path: string): string {
  const quoted = js(path);
  return quoted.length > QUOTED_PATH_MAX ? js(`…${path.slice(-PATH_END)}`) : quoted;
}

/** The first `count` code points. */
export function firstPoints(text: string, count: number): string {
  let end = 0;
  for (let taken = 0; taken < count && end < text.length; taken++) {
    end += (text.codePointAt(end) ?? 0) > 0xffff ? 2 : 1;
  }
  return text.slice(0, end);
}

/** The largest number up to `most` that fits, where each smaller one fits too; 0 when none does. */
export function largest(most: number, fits: (number: number) => boolean): number {
  let [low, high] = [0, most];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}
