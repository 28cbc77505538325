// Recognises a shell command that would walk the whole home folder. On macOS such a walk enters the protected folders,
// and their permission windows keep coming back. It spares the user that; it is no barrier against a hostile command.
import {
  addPlace,
  aRuta,
  esLaCarpetaPersonal,
  type Home,
  homeAt,
  includesHome,
  type Place,
  type Places,
  placeOf,
} from './places.ts';
import { callOf, innerCommand, limpia, subordenes, tramos, withoutSubstitutions } from './shell-text.ts';
import { INTERPRETES, PATTERN_OPTIONS, RASTREADORES, type Walker } from './tables.ts';

const NESTING_MAX = 3;
const SHOWN_MAX = 80;
/**
 * The depths that keep a walk out of the protected folders. One of 2 already enters the folders inside the home folder.
 */
const SHALLOW = /^=?0*[01]$/;
const SHORT_OPTIONS = /^-\w+$/;

function pathsOf({ valor, conPatron }: Walker, words: string[]): string[] {
  const loose = words.filter((word, at) => !word.startsWith('-') && !valor.includes(words[at - 1] ?? ''));
  return conPatron && !words.some((word) => PATTERN_OPTIONS.has(word)) ? loose.slice(1) : loose;
}

function isBounded({ acota = [] }: Walker, words: string[]): boolean {
  return acota.some((option) =>
    words.some(
      (word, at) => word.startsWith(option) && SHALLOW.test(limpia(word.slice(option.length) || (words[at + 1] ?? ''))),
    ),
  );
}

function recurses({ necesitaRecursiva: letters }: Walker, words: string[]): boolean {
  return !letters || words.some((word) => word === '--recursive' || (SHORT_OPTIONS.test(word) && letters.test(word)));
}

function sweeps(walker: Walker, words: string[], places: Places, home: Home): boolean {
  if (isBounded(walker, words) || !recurses(walker, words)) return false;
  const paths = pathsOf(walker, words);
  return paths.length > 0 ? paths.some((path) => esLaCarpetaPersonal(path, places, home)) : includesHome(places, home);
}

function sweepIn(command: string, base: Place, home: Home, depth: number): string {
  if (depth > NESTING_MAX || !command) return '';
  for (const inner of subordenes(command)) {
    const sweep = sweepIn(inner, base, home, depth + 1);
    if (sweep) return sweep;
  }
  let newest = base;
  let places = addPlace(new Map(), base);
  for (const { text, separator } of tramos(withoutSubstitutions(command))) {
    const call = callOf(text);
    if (!call) continue;
    const { program, words } = call;
    const walker = RASTREADORES.get(program);
    if (walker) {
      if (sweeps(walker, words, places, home)) return text.trim().slice(0, SHOWN_MAX);
    } else if (INTERPRETES.has(program)) {
      const sweep = sweepIn(innerCommand(words), newest, home, depth + 1);
      if (sweep) return sweep;
    } else {
      newest = aRuta(words[0] ?? '~', newest, home);
      // A `cd` after "||" may not run, so the earlier folders stay possible.
      places = addPlace(separator === '||' ? places : new Map(), newest);
    }
  }
  return '';
}

/**
 * The part of `command` that would sweep the home folder when run in `base`, at most 80 characters of it, or the empty
 * text. An empty `base` is the home folder. Touches no file and never throws.
 */
export function barreLaCarpetaPersonal(command: string, base: string, home: string): string {
  const homeFolder = homeAt(home);
  return sweepIn(command, placeOf(base, homeFolder), homeFolder, 0);
}
