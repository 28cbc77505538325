/*
 * Checks how typed text is read. Empty text, zero or words fall back to 30 in the form but are
 * null as an answer, and "-5" is raised to 1 only in the form.
 */
import { expect, test } from 'vitest';
import { intervalOf } from '../../../times.ts';
import { boxText, minutesOf } from './fields.ts';

test.each([
  ['', 30, null],
  ['0', 30, null],
  ['cada hora', 30, null],
  ['-5', 1, null],
  ['90', 90, 90],
  ['15 min', 15, 15],
])('"%s" makes an interval of %i in the form, and of %o as an answer', (typed, interval, minutes) => {
  expect([intervalOf(typed), minutesOf(typed)]).toEqual([interval, minutes]);
});

test('agents get the words of a box, and where its files lie', () => {
  expect(boxText(' uno\u00a0dos\n', [])).toBe('uno dos');
  expect(boxText('mira', ['/a/b c.png', '/a/d.pdf'])).toBe(
    'mira\n\n[Archivos adjuntos — ábrelos:\n/a/b c.png\n/a/d.pdf]',
  );
});
