// Files of the page that import each other, seen behind the index files: an import leads to the file that makes the name.
import { posix } from 'node:path';

/** The source of each file, by its path from the checkout. */
export type Sources = ReadonlyMap<string, string>;

interface Statement {
  keyword: 'import' | 'export';
  clause: string;
  target: string;
}

const STATEMENT = /^(import|export)\b(?!\s+type\b)([^;'"]*?)\bfrom\s+'(\.[^']+)'|^import\s+'(\.[^']+)'/gm;

function statementsOf(file: string, source: string): Statement[] {
  return Array.from(source.matchAll(STATEMENT), ([, keyword, clause = '', from, bare = '']) => ({
    keyword: keyword === 'export' ? 'export' : 'import',
    clause: clause.trim(),
    target: posix.join(posix.dirname(file), from ?? bare),
  }));
}

/** What stands in braces: the name there, and the name here. Types leave no import behind. */
function namesIn(clause: string): [there: string, here: string][] {
  const list = /\{([^}]*)\}/.exec(clause)?.[1] ?? '';
  return list
    .split(',')
    .map((part) => part.trim())
    .filter((part) => part && !part.startsWith('type '))
    .map((part) => {
      const [there = '', here = there] = part.split(/\s+as\s+/);
      return [there, here];
    });
}

/** The circles with more than one file, the largest first. */
export function circlesIn(sources: Sources): string[][] {
  const statements = new Map([...sources].map(([file, source]) => [file, statementsOf(file, source)]));

  function makerOf(file: string, name: string, seen = new Set<string>()): string | undefined {
    if (seen.has(file)) return undefined;
    seen.add(file);
    const exported = (statements.get(file) ?? []).filter(({ keyword }) => keyword === 'export');
    for (const { clause, target } of exported) {
      const there = namesIn(clause).find(([, here]) => here === name)?.[0];
      if (there) return makerOf(target, there, seen) ?? target;
    }
    const declared = `export (?:async )?(?:const|let|function\\*?|class) (?:\\{[^}]*\\b)?${name}\\b`;
    const isMadeHere = new RegExp(`^${declared}|^export \\{[^}]*\\b${name}\\b[^}]*\\};`, 'm');
    if (isMadeHere.test(sources.get(file) ?? '')) return file;
    for (const { target } of exported.filter(({ clause }) => clause === '*')) {
      const maker = makerOf(target, name, seen);
      if (maker) return maker;
    }
    return undefined;
  }

  function importedBy(file: string): string[] {
    const source = sources.get(file) ?? '';
    return (statements.get(file) ?? [])
      .filter(({ keyword }) => keyword === 'import')
      .flatMap(({ clause, target }) => {
        if (!clause) return target;
        const whole = /^\*\s+as\s+(\w+)/.exec(clause)?.[1];
        const names = whole
          ? Array.from(source.matchAll(new RegExp(`\\b${whole}\\.(\\w+)`, 'g')), ([, name = '']) => name)
          : namesIn(clause).map(([there]) => there);
        return [...new Set(names)].map((name) => makerOf(target, name) ?? target);
      })
      .filter((target) => target !== file && sources.has(target));
  }

  return connected([...sources.keys()], importedBy).sort((a, b) => b.length - a.length);
}

/** Groups whose members reach each other, found in one walk. */
function connected(files: readonly string[], next: (file: string) => string[]): string[][] {
  const order = new Map<string, number>();
  const lowest = new Map<string, number>();
  const open: string[] = [];
  const groups: string[][] = [];

  function visit(file: string): number {
    const index = order.size;
    order.set(file, index);
    lowest.set(file, index);
    open.push(file);
    for (const target of next(file)) {
      const reached = order.has(target) ? (open.includes(target) ? order.get(target) : undefined) : visit(target);
      if (reached !== undefined) lowest.set(file, Math.min(lowest.get(file) ?? index, reached));
    }
    const low = lowest.get(file) ?? index;
    if (low === index) {
      const group = open.splice(open.indexOf(file));
      if (group.length > 1) groups.push(group.sort());
    }
    return low;
  }

  for (const file of files) if (!order.has(file)) visit(file);
  return groups;
}
