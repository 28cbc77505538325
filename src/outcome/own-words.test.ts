import { expect, test } from 'vitest';
import { ownWords } from './own-words.ts';

test.each([
  ['a letter', 'Hola, Ana:\n\nLlego tarde.\n\nUn abrazo,\nLuis'],
  ['a letter that only greets', '¡Hola, Ana!\n\nLlego tarde.'],
  ['what is announced', '**Texto del botón:**\n\nLlego tarde'],
  ['quotations', "Ya «llego\ntarde»“llego\ntarde”'llego, don't wait'‘it’s late’"],
  ['a table and a quoted line', '| Llego | tarde |\n> Llego tarde'],
])('leaves out %s', (_what, text) => {
  const own = ownWords(`Ya está hecho.\n\n${text}`);
  expect(own).toMatch(/^Ya está hecho\./);
  expect(own).not.toMatch(/lleg|late|tarde/i);
});

test('goes on below code that was announced', () => {
  expect(ownWords('He lanzado esto:\n```\nmake\n```\nTardará.')).toMatch(/^He lanzado esto:\s+Tardará\.$/);
});

test.each([
  '¡Hola! Llego tarde.',
  'He cambiado dos cosas:\n- el color\n- el pie',
  "I'll keep the users' files, don't worry",
  'He fusionado «main» en la rama',
])('keeps what the agent says: %s', (reply) => expect(ownWords(reply)).toBe(reply.replace(/[«»]/g, '').trim()));

test.each(['"a ', "'a ", '‘a’a', '« ', '” “', 'hola\n', 'el texto: ', 'gracias, a\n', '* '])(
  'a long run of %j holds nothing up',
  (unit) => expect(ownWords(unit.repeat(100_000))).toBeTypeOf('string'),
);
