// Files that import each other, as the bundler sees them.
import { posix } from 'node:path';

/** The source of each file, by its path from the checkout. */
export type Sources = ReadonlyMap<string, string>;

/** Only `import type` leaves nothing behind. The bundler keeps `import { type A }`, and loads that file. */
const STATEMENT = /^(?:import|export)\b(?!\s+type\b)[^;'"]*?\bfrom\s+'(\.[^']+)'|^import\s+'(\.[^']+)'/gm;

const importedBy = (file: string, source: string) =>
  Array.from(source.matchAll(STATEMENT), ([, from, bare = '']) => posix.join(posix.dirname(file), from ?? bare));

/** The circles with more than one file, found in one walk. */
export function circlesIn(sources: Sources): string[][] {
  const order = new Map<string, number>();
  const open: string[] = [];
  const circles: string[][] = [];

  /** Answers the earliest file that is still open and can be reached from this one. */
  function visit(file: string): number {
    const index = order.size;
    order.set(file, index);
    open.push(file);
    let earliest = index;
    for (const target of importedBy(file, sources.get(file) ?? '')) {
      if (!sources.has(target)) continue;
      const reached = order.has(target) ? (open.includes(target) ? order.get(target) : undefined) : visit(target);
      earliest = Math.min(earliest, reached ?? earliest);
    }
    if (earliest === index) {
      const circle = open.splice(open.indexOf(file));
      if (circle.length > 1) circles.push(circle.sort());
    }
    return earliest;
  }

  for (const file of sources.keys()) if (!order.has(file)) visit(file);
  return circles;
}
