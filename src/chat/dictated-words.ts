const wordsOf = (text: string) => [...text.matchAll(/\S+/g)];

/** The word without capitals, accents and punctuation, which a recogniser settles only as the sentence goes on. */
const soundOf = (word: string) =>
  word
    .normalize('NFD')
    .replace(/[\p{M}\p{P}]/gu, '')
    .toLowerCase();

/**
 * What a result adds to an earlier one of the same sentence: all that follows the last word which both have in the same
 * place, with the blank before it. The whole result when there is no such word.
 */
export function wordsAfter(earlier: string, result: string): string {
  const known = wordsOf(earlier).map(([word]) => soundOf(word));
  const last = wordsOf(result).findLast(([word], place) => soundOf(word) === known[place]);
  return last ? result.slice(last.index + last[0].length) : result;
}

const OPENS = /[\s([{¿¡«"'/@#-]$/;
const CLOSES = /^[.,;:!?…)\]}»%]/;

/** A text as it is written after another: a word does not stick to the one before. */
export function spacedAfter(before: string, text: string): string {
  const words = text.trimStart();
  return !words || !before || OPENS.test(before) || CLOSES.test(words) ? words : ` ${words}`;
}
