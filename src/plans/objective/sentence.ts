import { CONJUNCION, MIDE } from './grammar-words.ts';
import { LETTER, LINE_BREAK, MAYUS, plain } from './letters.ts';
import { ES_PLURAL } from './nouns.ts';

const CIERRA = `;:!?…${LINE_BREAK}`;
const SENTENCE_END = new RegExp(String.raw`[${CIERRA}]|\.(?:\s+[${MAYUS}]|\s*$)`);
const PIECE = /[^\s,/|–—()[\]{}<>«»*_"']+/g;
const HYPHENS = /[\u2010-\u2012\u2212\u00ad]/g;
const NOT_OF_A_WORD = new RegExp(`[^${LETTER}-]+`, 'g');
const NUMBER = /^\d[\d.,:]*$/;

const piecesOf = (text: string): string[] => text.match(PIECE) ?? [];
const cleaned = (piece: string) => piece.replace(HYPHENS, '-').replace(NOT_OF_A_WORD, '');

/** The first sentence of a text and, when that sentence ends in it, what follows. */
export function splitSentence(text: string): { sentence: string; rest?: string } {
  const end = text.search(SENTENCE_END);
  return end < 0 ? { sentence: text } : { sentence: text.slice(0, end), rest: text.slice(end + 1).trim() };
}

/** The words of a text: letters and hyphens only, with accents and case as written. */
export function wordsOf(text: string): string[] {
  return piecesOf(text).map(cleaned).filter(Boolean);
}

/** The words as phrases are matched: plain, parted at hyphens, and "#" for a number. */
export function phraseWordsOf(text: string): string[] {
  return piecesOf(text)
    .flatMap((piece) => (NUMBER.test(piece) ? '#' : plain(cleaned(piece)).split('-')))
    .filter(Boolean);
}

/** The words that say what the number counts: up to a preposition, or to a conjunction that comes before any plural. */
export function namesOf(sentence: string): string[] {
  const names: string[] = [];
  for (const piece of piecesOf(sentence)) {
    const name = cleaned(piece);
    const word = name.toLowerCase();
    if (MIDE.has(word.slice(word.lastIndexOf('-') + 1))) break;
    if (CONJUNCION.has(word || piece) && !names.some((earlier) => ES_PLURAL.test(earlier))) break;
    if (name) names.push(name);
  }
  return names;
}
