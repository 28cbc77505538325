// The other ways in which a noun may have been meant. They over-read freely: a wrong reading only loses a counter.

const DIMINUTIVE = /^(.+?)((?:[ií]t|ill|uel|uc)[oa]|ot[eoa]|[oóií]n[ae])(s?)$/i;
/** Endings that too many plain words have ("vecinas") to be stripped from a short stem. */
const COMMON_ENDING = /^(?:[ií]n|uc)/i;
const INFIXES = ['c', 'ec', 'cec', 'ez', 'cez', 'ecez'];
const BASE_ENDINGS = ['a', 'o', 'e', '', 'io', 'ia'];
const STACKED_DIMINUTIVES = 3;
const LONGEST_DIMINUTIVE = 8;
/**
 * The longest reading that is looked up. No listed word is longer, with its prefix or misspelt. Following longer
 * readings would only cost time.
 */
const LONGEST_WORD = 24;

/** The readings with one doubled letter undone. */
export function sinDoble(word: string): string[] {
  return [...word.matchAll(/(.)\1+/g)].map(({ index }) => word.slice(0, index) + word.slice(index + 1));
}

/** The words of which this one could be a Spanish diminutive or augmentative. */
export function sinDiminutivo(word: string): string[] {
  const [, stem = '', ending = '', plural = ''] = DIMINUTIVE.exec(word) ?? [];
  if (stem.length < (COMMON_ENDING.test(ending) ? 4 : 2)) return [];
  const infixes = INFIXES.filter((infix) => stem.length > infix.length && stem.toLowerCase().endsWith(infix));
  const roots = [stem, ...infixes.map((infix) => stem.slice(0, -infix.length))].flatMap((root) => [
    root,
    root.replace(/qu$/i, 'c'),
    root.replace(/gu$/i, 'g'),
    root.replace(/c$/i, 'z'),
  ]);
  return [...new Set(roots)].flatMap((root) => BASE_ENDINGS.map((base) => root + base + plural));
}

/**
 * Whether `holds` for the word as written or with a doubled letter undone (`written` true), or for a word that stacked
 * diminutives may hide. Of the readings that have the same `keyOf`, only the first is followed.
 */
export function someReading(
  word: string,
  keyOf: (reading: string) => string,
  holds: (key: string, written: boolean) => boolean,
): boolean {
  const seen = new Set<string>();
  let layer = [word, ...sinDoble(word)];
  for (let depth = 0; depth <= STACKED_DIMINUTIVES; depth++) {
    const next: string[] = [];
    const longest = LONGEST_WORD + LONGEST_DIMINUTIVE * (STACKED_DIMINUTIVES - depth);
    for (const reading of layer) {
      if (reading.length > longest) continue;
      const key = keyOf(reading);
      if (seen.has(key)) continue;
      seen.add(key);
      if (holds(key, depth === 0)) return true;
      if (depth < STACKED_DIMINUTIVES) next.push(...sinDiminutivo(reading));
    }
    layer = next;
  }
  return false;
}

/** The same key for lowercase words that sound alike in Spanish. */
export function suena(word: string): string {
  return word
    .replaceAll('ll', 'y')
    .replace(/h+/g, '')
    .replaceAll('v', 'b')
    .replaceAll('z', 's')
    .replace(/g(?=[ei])/g, 'j')
    .replace(/c(?=[ei])/g, 's')
    .replace(/qu(?=[ei])|c/g, 'k');
}

function firstDifference(a: string, b: string): number {
  let at = 0;
  while (at < a.length && a[at] === b[at]) at++;
  return at;
}

/** Whether the words differ by two swapped neighbouring letters. */
export function tecla(a: string, b: string): boolean {
  if (a.length !== b.length || a === b) return false;
  const at = firstDifference(a, b);
  return a[at] === b[at + 1] && a[at + 1] === b[at] && a.slice(at + 2) === b.slice(at + 2);
}

/** Whether the words differ by one letter more, less or changed. */
export function aUno(a: string, b: string): boolean {
  if (Math.abs(a.length - b.length) > 1 || a === b) return false;
  const at = firstDifference(a, b);
  return a.slice(a.length < b.length ? at : at + 1) === b.slice(b.length < a.length ? at : at + 1);
}
