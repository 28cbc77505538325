import { shortened } from '../base/prose.ts';

const NAME_MAX = 80;

/** A name inside a sentence. */
export const shortName = (name: string) => shortened(name, NAME_MAX);

/** A name with what there is to know of it, one thing a line. */
export interface Detailed {
  name: string;
  lines: string[];
}

const FEWEST = 2;

/** Makes a line for each name, or for as many as fit, and then one that tells how many more there are. */
export function linesFor(names: string[], room: number): string[] {
  const lines = Math.max(FEWEST, room);
  if (names.length <= lines) return names;
  return [...names.slice(0, lines - 1), `y ${names.length - lines + 1} más`];
}
