// A pattern for a run at the end of something first looks behind for the run's start. Without that it is tried from
// every character of every run, and a long run takes quadratic time.

/** A missing text counts as empty. */
export type MaybeText = string | null | undefined;

/** What a reader may take for the end of a line. */
export const LINE_BREAK = /\r\n|[\n\r\v\f\u0085\u2028\u2029]/;

export function foldEmptyLines(text: string): string {
  return text.replace(/\n{3,}/g, '\n\n');
}

export function trimLineEnds(text: string): string {
  return text.replace(/(?<![ \t])[ \t]+(?=\r?\n|$)/g, '');
}

/** The first `length` characters, without the half of one at which they may be cut. */
export const corta = (text: string, length: number): string => text.slice(0, length).replace(/[\ud800-\udbff]$/, '');

/** The first `length` characters, on one line. It reads no further than it must: a pasted log has megabytes. */
export function beginningOf(text: string, length: number): string {
  const [beginning = ''] = new RegExp(`(?:\\S\\s*){1,${length}}`).exec(text) ?? [];
  return beginning.replace(/\s+/g, ' ').trim().slice(0, length);
}

/** Cuts a text to `length` characters on one line. A cut one ends with a whole word, if it has any, and "…". */
export function shortened(text: string, length: number): string {
  const beginning = beginningOf(text, length + 1);
  if (beginning.length <= length) return beginning;
  const end = beginning.lastIndexOf(' ', length - 1);
  const words = end > length / 2 ? beginning.slice(0, end).replace(/[ ,;:+–-]+$/, '') : corta(beginning, length - 1);
  return `${words}…`;
}

/** The first `count` words with single blanks between them, and "…" when there were more. */
export function _trimWords(text: string, count: number): string {
  const words = text.trim().split(/\s+/, count + 1);
  return words.length > count ? `${words.slice(0, count).join(' ')}…` : words.join(' ');
}

/** A pattern's source for just this text. */
export const literally = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

const WORD_CHARACTER = '[\\p{L}\\p{M}\\p{N}_]';

/** The two ends of a word, for `phrase`. The engine's own `\b` takes an accented letter for one. */
export const WORD_START = `(?<!${WORD_CHARACTER})`;
export const WORD_END = `(?!${WORD_CHARACTER})`;

/** A pattern that ignores letter case and whose dot also matches a line break. */
export function phrase(source: string, flags = ''): RegExp {
  return new RegExp(source, `isu${flags}`);
}

/** Any of `choices`, which are separated by "|", with no letter, digit or underscore on either side. */
export function wholeWords(choices: string, flags = ''): RegExp {
  return phrase(`${WORD_START}(?:${choices})${WORD_END}`, flags);
}
