/** The comparisons that the engine does in milliseconds even at its worst, and usually far sooner than we. */
const COMPARISONS_MAX = 1e8;
/** How much is looked for first: little enough for the engine to stay fast, and enough to rule out most texts. */
const HEAD_LENGTH = 200;

/** Does as `indexOf`, also when both texts are long and repeat themselves: the engine then takes seconds. */
export function findText(text: string, wanted: string, from = 0): number {
  if ((text.length - from - wanted.length) * wanted.length <= COMPARISONS_MAX) return text.indexOf(wanted, from);
  const earliest = text.indexOf(wanted.slice(0, HEAD_LENGTH), from);
  if (earliest < 0) return -1;

  // Knuth, Morris and Pratt: how much of a match still holds when its next character fails.
  const fallback = new Uint32Array(wanted.length);
  function extend(length: number, code: number): number {
    let matched = length;
    while (matched > 0 && wanted.charCodeAt(matched) !== code) matched = fallback[matched - 1] ?? 0;
    return wanted.charCodeAt(matched) === code ? matched + 1 : 0;
  }
  for (let at = 1; at < wanted.length; at++) fallback[at] = extend(fallback[at - 1] ?? 0, wanted.charCodeAt(at));

  for (let at = earliest, matched = 0; at < text.length; at++) {
    matched = extend(matched, text.charCodeAt(at));
    if (matched === wanted.length) return at + 1 - matched;
  }
  return -1;
}
