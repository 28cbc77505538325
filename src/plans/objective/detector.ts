// A false objective has the agent pushed again and again over what was one task; a missed one only costs the counter.
// So every doubt drops the number.
import { asText } from '../values.ts';
import { holdsFrequency, holdsSlashRate } from './frequency.ts';
import { ES_PLURAL, esDET, esRecurso, mide1 } from './nouns.ts';
import { type Order, ordersOf } from './order.ts';
import { holdsCapacityOrRate } from './phrases.ts';
import { namesOf, phraseWordsOf, splitSentence, wordsOf } from './sentence.ts';

/** The numbers that may count work. Smaller ones are settings ("30 reintentos"); larger ones are no count of work. */
const FEWEST = 100;
const MOST = 200_000;
/** How many characters are read behind the word that follows the number. */
const READING = 400;

const MARK_PILE = /(?<!\p{M})\p{M}{31,}/gu;

function prepared(text: string): string {
  // Normalising sorts a pile of combining marks in quadratic time. Unicode's remedy is a joiner after every thirty.
  const safe = text.replace(MARK_PILE, (pile) => pile.replace(/.{30}/gu, '$&\u034f'));
  return safe.normalize('NFC').replace(/\*\*|__/g, '');
}

const isPluralNoun = (name: string) => /^[^-].{2,30}$/.test(name) && ES_PLURAL.test(name);

/** Whether the order configures something, as "implementa 300 hilos" and "implementa 512 reglas" do. */
function setsCapacity({ verb, total }: Order, names: string[]): boolean {
  return verb.startsWith('implement') && (total % 64 === 0 || names.some(esRecurso));
}

function isRate(sentence: string): boolean {
  const words = phraseWordsOf(sentence);
  return holdsCapacityOrRate(words, words.length, 5) || holdsFrequency(sentence) || holdsSlashRate(sentence);
}

/**
 * Whether the rest takes the number back. The next sentence may still finish the number's own: "Process 300 jobs: per
 * day".
 */
function takesItBack(rest: string, readToTheEnd: boolean): boolean {
  const words = wordsOf(rest);
  const at = words.findIndex((word) => !esDET(word));
  const noun = words[at];
  const mayBeCut = !readToTheEnd && (noun === undefined || at === words.length - 1);
  return (
    mayBeCut ||
    (noun !== undefined && mide1(noun, false, false)) ||
    holdsCapacityOrRate(phraseWordsOf(rest), 3, 4) ||
    holdsFrequency(rest.split(/\s+/, 8).join(' '))
  );
}

function countsWork(text: string, order: Order): boolean {
  if (order.total < FEWEST || order.total > MOST) return false;
  const end = order.nounEnd + READING;
  const readToTheEnd = end >= text.length;
  const { sentence, rest } = splitSentence(text.slice(order.nounStart, end));
  const names = namesOf(sentence);
  return (
    names.some(isPluralNoun) &&
    (rest === undefined ? readToTheEnd : !takesItBack(rest, readToTheEnd)) &&
    !isRate(sentence) &&
    !setsCapacity(order, names) &&
    !names.some((name, at) => mide1(name, at < names.length - 1, at === 0))
  );
}

/** How many units of work an order asks for ("implementa las 2000 reglas"); null when it is not that kind of order. */
export function objetivoContable(written: unknown): { total: number } | null {
  const text = prepared(asText(written));
  for (const order of ordersOf(text)) {
    if (countsWork(text, order)) return { total: order.total };
  }
  return null;
}
