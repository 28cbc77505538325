// What a sign-in program prints for its user, as far as it has come.
import { stripVTControlCharacters } from 'node:util';
import type { Tail } from '../../../base/tail.ts';
import { authorizationLink } from '../../protocol/authorization.ts';

const BREAK = /[\s"'<>\p{Cc}]+/u;
/** A device's code. Something has to follow it, or it may still grow. */
const DEVICE_CODE = /(?<![\w-])[A-Z\d]{4,6}-[A-Z\d]{4,6}(?=[^\w-])/;

/** The whole words that were printed: the last may still grow, and the first may have lost its beginning. */
const wordsOf = ({ text, cut }: Tail) => text.split(BREAK).slice(cut ? 1 : 0, -1);

/** The last link that leads to one of `pages`. */
export function linkIn(printed: Tail, pages: readonly string[]): string | undefined {
  // Control characters are left in, for the target of a terminal's hyperlink stands between them.
  return wordsOf(printed)
    .map((word) => authorizationLink(word.slice(word.indexOf('https:')), pages))
    .findLast(Boolean);
}

export const lastLineIn = ({ text }: Tail): string => text.trimEnd().split('\n').at(-1) ?? '';

export const deviceCodeIn = ({ text }: Tail): string | undefined =>
  DEVICE_CODE.exec(stripVTControlCharacters(text))?.[0];
