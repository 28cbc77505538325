// A label is what may stand before an order, up to a colon: "Kanban:", "Sprint 3:", "Por hacer:", "Tarea de hoy:".
import { MIDE, PIDE_TRABAJO } from './grammar-words.ts';
import { WORD_CHAR } from './letters.ts';
import { DAY_PART, PERIOD_WORD } from './rate-words.ts';
import { lazy, wordClass } from './word-class.ts';

/** The verbs that give an order: not the infinitives, which in a heading name a list. */
const MANDA_YA = lazy(() => new Set([...PIDE_TRABAJO.words()].filter((verb) => !/[aei]r$/.test(verb))));
const JOINING = wordClass('de del');
const HEADING = wordClass('por para a al sin to for');
/**
 * The days that a label may name. Not "mañana", which is also a part of the day: "Configura de mañana:" is an order.
 */
const DEICTIC = wordClass('hoy ayer today yesterday tomorrow');

const uneRotulo = (word = '') => JOINING.has(word) && MIDE.has(word);
const abreRotulo = (word = '') => HEADING.has(word) && MIDE.has(word);
const isTimeWord = (word: string) => PERIOD_WORD.has(word) || DAY_PART.has(word);

const IN_WORD = new RegExp(`[${WORD_CHAR}-]`);
/** How many letters of a word are kept: more than any word has that a label is compared with. */
const KEPT_LETTERS = 16;
/** The most words of a label, as in "Para tarea de hoy 2". */
const MOST_WORDS = 5;

/**
 * The text since the last label. A colon that ends none is read over, so the same text may be judged at any number of
 * colons: it is kept in a form that costs the same to judge however long it has grown.
 */
interface Heading {
  words: string[];
  lastIsOpen: boolean;
  lastIsNumber: boolean;
  /** The first word after its last hyphen, and whether a part before that gave an order. */
  firstWordTail: string;
  commands: boolean;
}

const emptyHeading = (): Heading => ({
  words: [],
  lastIsOpen: false,
  lastIsNumber: false,
  firstWordTail: '',
  commands: false,
});

const extended = (word: string, char: string) => (word.length < KEPT_LETTERS ? word + char.toLowerCase() : word);

function read(heading: Heading, char: string): void {
  if (!IN_WORD.test(char)) {
    heading.lastIsOpen &&= !/\s/.test(char);
    return;
  }
  const { words, lastIsOpen } = heading;
  words.push(extended((lastIsOpen && words.pop()) || '', char));
  heading.lastIsNumber = (heading.lastIsNumber || !lastIsOpen) && char >= '0' && char <= '9';
  heading.lastIsOpen = true;
  if (words.length > 1) return;
  heading.commands ||= char === '-' && MANDA_YA().has(heading.firstWordTail);
  heading.firstWordTail = char === '-' ? '' : extended(heading.firstWordTail, char);
}

function esRotulo({ words, lastIsNumber, firstWordTail, commands }: Heading): boolean {
  if (words.length === 0) return true;
  if (commands || MANDA_YA().has(firstWordTail)) return false;
  const start = abreRotulo(words[0]) ? 1 : 0;
  const end = words.length > 1 && lastIsNumber ? words.length - 1 : words.length;
  if (end - start !== 3) return end - start === 1;
  const [, joint, last = ''] = words.slice(start, end);
  return uneRotulo(joint) && (DEICTIC.has(last) || (joint === 'del' && isTimeWord(last)));
}

/** Tells whether the colon at a position ends a label. Asked from left to right, it reads the text only once. */
export function createLabelReader(text: string): (colon: number) => boolean {
  let heading = emptyHeading();
  let at = 0;
  return (colon) => {
    let endsLabel = false;
    for (; at <= colon && heading.words.length <= MOST_WORDS; at++) {
      const char = text.charAt(at);
      endsLabel = char === ':' && esRotulo(heading);
      if (endsLabel) heading = emptyHeading();
      else read(heading, char);
    }
    return endsLabel;
  };
}
