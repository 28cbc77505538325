// As much of a shell's grammar as it takes to find the programs that a command line runs.
import { ENVOLTORIOS, INTERPRETES, RASTREADORES } from './tables.ts';

export interface Segment {
  text: string;
  /** The separator before it; empty for the first segment. */
  separator: string;
}

const SUBSTITUTION = /\$\(([^()]*)\)|`([^`]*)`/g;
const SEPARATORS = '\n;|&';
/** What may stand before a program: an assignment, an option, or a piece of something quoted or grouped. */
const BEFORE_PROGRAM = /^\w+=|^-|["'()]/;
const OPTION = /^--?\w[\w-]*$/;

export const limpia = (word: string): string => word.replace(/["'()`{}]/g, '');

export function* subordenes(command: string): Generator<string> {
  for (const [, parenthesized, backquoted] of command.matchAll(SUBSTITUTION)) yield parenthesized ?? backquoted ?? '';
}

export const withoutSubstitutions = (command: string): string => command.replace(SUBSTITUTION, ' ');

export function* tramos(command: string): Generator<Segment> {
  let separator = '';
  let quote = '';
  let start = 0;
  for (let at = 0; at < command.length; at++) {
    const character = command.charAt(at);
    if (character === '\\') at++;
    else if (quote) quote = character === quote ? '' : quote;
    else if (character === '"' || character === "'") quote = character;
    else if (SEPARATORS.includes(character)) {
      yield { text: command.slice(start, at), separator };
      separator = command.startsWith('||', at) || command.startsWith('&&', at) ? character.repeat(2) : character;
      start = at + separator.length;
      at = start - 1;
    }
  }
  yield { text: command.slice(start), separator };
}

function programName(word: string): string {
  const path = limpia(word);
  return path.slice(path.lastIndexOf('/') + 1);
}

const mayWalk = (program: string) => RASTREADORES.has(program) || INTERPRETES.has(program);

/** The program that a segment runs, behind its wrappers, with the words after it. */
export function callOf(segment: string): { program: string; words: string[] } | undefined {
  const words = segment.match(/\S+/g) ?? [];
  let afterOption = false;
  for (const [at, word] of words.entries()) {
    const program = programName(word);
    const isValue: boolean = afterOption && !word.startsWith('-');
    if (mayWalk(program) || (program === 'cd' && !isValue)) return { program, words: words.slice(at + 1) };
    if (!isValue && !ENVOLTORIOS.has(program) && !BEFORE_PROGRAM.test(word)) break;
    afterOption = OPTION.test(word);
  }
  return undefined;
}

/** What a shell is told to run. Only the options before it are the shell's own: the others bound or widen a walk. */
export function innerCommand(words: string[]): string {
  const first = words.findIndex((word) => !word.startsWith('-'));
  if (first < 0) return '';
  return words
    .slice(first)
    .map((word) => word.replace(/^["']|["']$/g, ''))
    .join(' ');
}
