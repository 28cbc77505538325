import { DET } from './grammar-words.ts';
import { LOWER, plain, sinTilde } from './letters.ts';
import {
  NEVER_SYMBOLS,
  NO_ES_UNIDAD,
  NOMBRES_TAMANO,
  RECURSO,
  SCREEN_SYMBOLS,
  TEXTO,
  UNIT_PREFIXES,
} from './measure-words.ts';
import { aUno, someReading, suena, tecla } from './spelling.ts';
import { lazy } from './word-class.ts';

/** Finds a plural. Case matters: "LTS" and "APIs" are names. */
export const ES_PLURAL = new RegExp(`[${LOWER}]s$`);

/** Finds the prefix of a unit. None is the beginning of another. */
const PREFIX = lazy(() => new RegExp(`^${UNIT_PREFIXES.source()}`));
const NO_SE_CUENTA = {
  has: (word: string) => NOMBRES_TAMANO.has(word) || NOMBRES_TAMANO.has(word.replace(PREFIX(), '')),
};

const UNIDAD_SIMBOLO = lazy(() => {
  const letter = '[kmgtpezy]';
  const prefix = `(?:${UNIT_PREFIXES.source()}|${letter})`;
  const stems = [
    SCREEN_SYMBOLS.source(),
    `${prefix}?(?:bp|hz|wh|mah|pa|bar|nit|lx|mol|sv|gy|bq|ohm|rad|psi)`,
    `${prefix}(?:bit|byte|[bwvjnlmgs])`,
    `${letter}i(?:b|bit)`,
    'rp|tp|qp|cp|pp|op|iop|kop|rpm',
  ];
  return new RegExp(`^(?:${stems.join('|')})s$`);
});

/**
 * The shortest word in which a typo is looked for. A shorter one is too near to everything for a typo to mean anything.
 */
const SHORTEST_TYPO = 4;

const sizeWords = lazy(() => {
  const all = [...NOMBRES_TAMANO.words()].filter((word) => word.length >= SHORTEST_TYPO);
  const bySound = new Map<string, string[]>();
  for (const word of all) {
    const key = suena(word);
    bySound.set(key, [...(bySound.get(key) ?? []), word]);
  }
  return { all, bySound };
});

export function esDET(word: string): boolean {
  return DET.has(plain(word));
}

function esMedida(word: string): boolean {
  return NO_SE_CUENTA.has(word) || NO_ES_UNIDAD.has(word);
}

function isSymbol(word: string, atributivo: boolean): boolean {
  if (DET.has(word)) return false;
  const mayBeSingular = atributivo || (word.length <= 4 && !NEVER_SYMBOLS.has(word));
  return UNIDAD_SIMBOLO().test(word) || (mayBeSingular && UNIDAD_SIMBOLO().test(`${word}s`));
}

/**
 * Whether the word is a size word that is misspelt: by its sound, with `conCruce` by swapped letters, with `conAUno` by
 * any one letter.
 */
function casiTexto(word: string, conAUno: boolean, conCruce: boolean): boolean {
  if (word.length < SHORTEST_TYPO) return false;
  const { all, bySound } = sizeWords();
  return (
    (bySound.get(suena(word)) ?? []).some((size) => size !== word) ||
    (conCruce && word.length >= 5 && all.some((size) => tecla(word, size))) ||
    (conAUno && word.length >= 6 && [...TEXTO.words()].some((size) => aUno(word, size)))
  );
}

/**
 * Whether a noun names a measure, however it is written. `atributivo`: another noun follows, so that it may stand in
 * the singular ("500 word essays"). `primero`: it is the first word after the number.
 */
export function mide1(noun: string, atributivo: boolean, primero: boolean): boolean {
  function isMeasure(reading: string, written: boolean): boolean {
    const word = reading.toLowerCase();
    const forms = atributivo ? [word, `${word}s`, `${word}es`] : [word];
    return (
      (written && isSymbol(word, atributivo)) ||
      forms.some((form) => esMedida(form) || casiTexto(form, written && primero, written))
    );
  }
  return noun.split('-').some((piece) => someReading(piece, sinTilde, isMeasure));
}

export function esRecurso(noun: string): boolean {
  return plain(noun)
    .split('-')
    .some((piece) => someReading(piece, (reading) => reading, RECURSO.has));
}
