import { expect, test } from 'vitest';
import { asksForReview, lineTextOf, toldAs } from './line-text.ts';

const TEN = '1 2 3 4 5 6 7 8 9 10';
const REASON = `⚠ ${TEN} ${TEN} ${TEN} ${TEN}`;
/** The user reads the second text alone. */
const FAILED = toldAs('⚠ route: no such place', 'No hay tal sitio.');
const RESTS = toldAs('updated loop “Docs”. It does not run', 'El bucle no arranca.');

test.each([
  [undefined, undefined, undefined],
  [[], 'Hecho', { short: 'Hecho', full: '' }],
  [['a', 'b'], 'Hecho', { short: 'Hecho', full: 'Telvano: a; b' }],
  [['a', '⚠ b'], '', { short: 'Telvano: ⚠ b', full: 'Telvano: a; ⚠ b' }],
  [['a', REASON], 'Hecho', { short: `Hecho · ${REASON}`, full: `Telvano: a; ${REASON}` }],
  [['a', FAILED], 'Hecho', { short: 'Hecho · ⚠ No hay tal sitio.', full: 'Telvano: a; ⚠ No hay tal sitio.' }],
  [
    [FAILED, RESTS, '⚠ b', '⚠ b'],
    '',
    {
      short: 'Telvano: ⚠ No hay tal sitio. · ⚠ El bucle no arranca. · ⚠ b',
      full: 'Telvano: ⚠ No hay tal sitio.; ⚠ El bucle no arranca.; ⚠ b',
    },
  ],
  [[TEN], '', { short: 'Telvano: 1 2 3 4 5 6 7 8 9…', full: `Telvano: ${TEN}` }],
  [[TEN, 'b', 'c'], '', { short: 'Telvano: 1 2 3 4 5 6… +2 more', full: `Telvano: ${TEN}; b; c` }],
  [[7, null] as never, {} as never, undefined],
])('the line of %j and %j', (actions, summary, text) => expect(lineTextOf(actions, summary)).toEqual(text));

test('a request for review begins with its words, whole and in their case', () => {
  const texts = ['Para revisar: x', 'To review', 'para revisar', 'Para revisaré', 'To reviewers', 'Va. Para revisar'];
  expect(texts.filter(asksForReview)).toEqual(['Para revisar: x', 'To review']);
});
