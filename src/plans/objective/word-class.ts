/** Tables and patterns are built at their first use: most starts of the page never need them. */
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
  /** For a pattern: any one of the words, which must be plain letters. */
  source(): string;
}

export function wordClass(list: string): WordClass {
  const words = lazy(() => new Set(list.trim().split(/\s+/)));
  return { words, has: (word) => words().has(word), source: () => `(?:${[...words()].join('|')})` };
}
