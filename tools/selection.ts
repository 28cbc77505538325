import { existsSync, statSync } from 'node:fs';
import { relative } from 'node:path';
import type { Answer } from '../src/base/answer.ts';

const SOURCE_FILE = /^\S+\.ts\b/;

/** The words of `npm test --`: paths up to the first option, each as the tools print it. No path means everything. */
export function select(args: string[]): Answer<{ paths: string[]; options: string[] }> {
  const firstOption = args.findIndex((arg) => arg.startsWith('-'));
  const words = firstOption < 0 ? args : args.slice(0, firstOption);
  const paths = words.map((word) => relative('.', word));
  const unknown = paths.find((path) => path.startsWith('..') || !existsSync(path || '.'));
  if (unknown) return { ok: false, error: `${unknown} is not a folder or file of this checkout.` };
  // Vitest looks for the text anywhere in a file's path, and `test` stands in all of them.
  const exact = (path: string) => (statSync(path).isDirectory() ? `${path}/` : path);
  return { ok: true, paths: paths.includes('') ? [] : paths.map(exact), options: args.slice(words.length) };
}

/** A finding that names no source file, such as a broken setting, concerns every folder. */
export function concerns(paths: string[], finding: string): boolean {
  return paths.length === 0 || !SOURCE_FILE.test(finding) || paths.some((path) => finding.startsWith(path));
}
