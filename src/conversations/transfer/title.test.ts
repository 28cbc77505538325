import { expect, test } from 'vitest';
import { importTitle } from './title.ts';

const titleOf = (...texts: string[]) =>
  importTitle([
    { role: 'assistant', content: 'Hola' },
    ...texts.map((content) => ({ role: 'user' as const, content })),
  ]);

test.each([
  '',
  '  <ide_opened_file>a.ts</ide_opened_file> mira',
  '<SYSTEM-REMINDER>x',
  '<command-name>/clear</command-name>',
  '<command-message>x',
  '<command-args>x',
  '<local-command-stdout>x',
  '\ncaveat: the messages below',
  '[Request interrupted by user]',
  'This session is being continued from',
])('%j is passed over', (injected) => {
  expect(titleOf(injected, 'Arregla el login')).toBe('Arregla el login');
});

test.each<[string[], string]>([
  [[], 'Imported chat'],
  [['## Plan\n\n de  hoy #2'], 'Plan de hoy #2'],
  [['<ide_opened_file>a\nb</ide_opened_file>Mira<b>esto</b>', 'Caveat: x'], 'Mira esto'],
  [['<ide_opened_file>sin cierre'], 'Imported chat'],
  [['si a < b, <i>para</i>'], 'si a < b, para'],
  [[`a${'😀'.repeat(70)}`], `a${'😀'.repeat(29)}…`],
])('%j is called %j', (texts, title) => {
  expect(titleOf(...texts)).toBe(title);
});

test.each(['<', '<a', ' ', '#', '<ide_opened_file>'])('a million times %j does not hang', (piece) => {
  expect(titleOf(`x${piece.repeat(1_000_000)}`)).toMatch(/^x/);
});
