/** Builds a table or a pattern at its first use: most starts of the page never need it. */
export function lazy<T extends object>(build: () => T): () => T {
  let built: T | undefined;
  return () => {
    built ??= build();
    return built;
  };
}

export interface WordClass {
  words(): ReadonlySet<string>;
  has(word: string): boolean;
  /** A pattern for any one of the words, which must be plain letters. */
  source(): string;
}

export function wordClass(list: string): WordClass {
  const words = lazy(() => new Set(list.trim().split(/\s+/)));
  return { words, has: (word) => words().has(word), source: () => `(?:${[...words()].join('|')})` };
}
