// The detector of countable objectives runs on the page's thread, for every card of every turn.
import { PLAN_LARGO } from '../../src/plans/index.ts';
import { besideLimit, type Figure, median } from './figures.ts';

const RUNS = 9;
const LIMIT_MS = 50;
const LENGTH = 200_000;

/**
 * repeat drops the fraction, so the result can be up to one unit short: "300 palabras y " has 15
 * characters, goes in 13,333 times and gives 199,995.
 */
const filled = (unit: string) => unit.repeat(LENGTH / unit.length);

function timeOf(work: () => unknown): number {
  return median(
    Array.from({ length: RUNS }, () => {
      const start = performance.now();
      work();
      return performance.now() - start;
    }),
  );
}

export async function benchPlans(): Promise<Figure[]> {
  // Long stretches of one repeated piece bring out a cost that grows faster than the length. Only
  // the text of silent letters is short, with its stretch cut to 380 characters.
  const texts = {
    'a card of 200 KB': `Kanban: revisa 300 fichas. ${filled('La tienda 12 envió **450 pedidos** el lunes.\n')}`,
    '100,000 dashes': '-'.repeat(100_000),
    'digits only': filled('1'),
    'spaced digits': filled('1 '),
    'one sentence of numbers and nouns': `revisa ${filled('300 palabras y ')}`,
    blanks: `revisa${filled(' ')}fichas`,
    'one word as a label': `${filled('a')}: revisa 300 fichas`,
    'labels without end': `${filled('a:')} revisa 300 fichas`,
    'orders that are labels too': filled('revisar€300 del\u2010 noches:'),
    'nouns full of silent letters': `revisa 300 fichas ${filled(`${'hhHHb'.repeat(14)}cecitcecitcecitas `).slice(0, 380)}`,
    'combining marks': `a${filled('\u0301\u0323')}`,
  };
  // Each text is held to the limit by itself, so a slow one cannot hide in an average.
  return Object.entries(texts).map(([name, text]) =>
    besideLimit(
      name,
      timeOf(() => PLAN_LARGO.objetivoContable(text)),
      LIMIT_MS,
    ),
  );
}
