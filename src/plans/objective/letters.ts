// The insides of character classes. Only Spanish and English letters are letters here.
/** Tables and patterns are built at their first use: most starts of the page never need them. */
export function lazy<T extends object>(build: () => T): () => T {
  let built: T | undefined;
  return () => {
    built ??= build();
    return built;
  };
}

interface WordClass {
  words(): ReadonlySet<string>;
  has(word: string): boolean;
  /** For a pattern: any one of the words, which must be plain letters. */
  source(): string;
}

export function wordClass(list: string): WordClass {
  const words = lazy(() => new Set(list.trim().split(/\s+/)));
  return { words, has: (word) => words().has(word), source: () => `(?:${[...words()].join('|')})` };
}

export const MAYUS = 'A-ZÁÉÍÓÚÜÑ';
export const LOWER = 'a-záéíóúüñ';
export const LETTER = `${MAYUS}${LOWER}`;
export const WORD_CHAR = `${LETTER}0-9_`;
export const LINE_BREAK = '\\n\\r\\u2028\\u2029';

export function sinTilde(text: string): string {
  return text.normalize('NFD').replace(/[\u0300-\u036f]/g, '');
}

/** A word as the lists hold it. */
export function plain(word: string): string {
  return sinTilde(word).toLowerCase();
}
