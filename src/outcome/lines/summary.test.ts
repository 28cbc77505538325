import { expect, test } from 'vitest';
import { applySummaryDirective } from './summary.ts';

const said = (text: string) => `@@ZUV:summary:${text}@@`;

test.each([
  ['', ''],
  ['<≤10 palabras>', ''],
  ['<lo que sea>', ''],
  ['≤ 10 palabras.', ''],
  ['«<= 10  WORDS»', ''],
  ['A plain ≤10-word summary of what you accomplished.', ''],
  ['Hecho: <≤10 palabras>', 'Hecho: <≤10 palabras>'],
  ['Cambia <b> por <strong>', 'Cambia <b> por <strong>'],
  [' Pinta\n la puerta ', 'Pinta la puerta'],
  ['1 2 3 4 5 6 7 8 9 10', '1 2 3 4 5 6 7 8 9 10'],
  ['1 2 3 4 5 6 7 8 9 10 11 12', '1 2 3 4 5 6 7 8 9 10…'],
])('%j sums up as %j', (written, summary) =>
  expect(applySummaryDirective(`Listo.${said(written)}`)).toEqual({ text: 'Listo.', summary }),
);

test('the last real one counts, and quoted ones stay', () => {
  const quoted = `\`\`\`\n${said('Citado')}\n\`\`\``;
  const text = [said('Pinta'), said('Barniza'), said('<≤10 palabras>'), quoted].join('\n');
  expect(applySummaryDirective(text)).toEqual({ text: `\n\n\n${quoted}`, summary: 'Barniza' });
});
