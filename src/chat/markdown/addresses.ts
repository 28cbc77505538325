import { attempt } from '../../base/answer.ts';

const FILE_PREFIX = /^file:\/\//i;

export const isWebAddress = (text: string) => /^https?:\/\//i.test(text);

/** The path in a file address. Percent-escapes that do not decode stay as written. */
export function pathOfFileAddress(address: string): string {
  const path = address.replace(FILE_PREFIX, '');
  return attempt(() => decodeURIComponent(path)) ?? path;
}

/** The path in a text that may be a file address. In a plain path a percent sign is only that. */
export const localPathOf = (text: string) => (FILE_PREFIX.test(text) ? pathOfFileAddress(text) : text);
