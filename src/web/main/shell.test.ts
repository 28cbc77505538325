import { expect, test } from 'vitest';
import { fakeShell } from '../../../test/fake-shell.ts';
import type { Shell } from '../../shell/index.ts';
import { webShell } from './shell.ts';

test.each<[string, (shell: Shell) => unknown, unknown]>([
  ['copying', ({ clipboard }) => clipboard.writeText('x'), 'refused'],
  ['copying a picture', ({ clipboard }) => clipboard.writePng(new Uint8Array()), 'refused'],
  ['opening a page', ({ opener }) => opener.openExternal('https://a.example'), 'refused'],
  ['opening a file', ({ opener }) => opener.openPath('/a'), expect.stringContaining('navegador')],
  ['choosing a folder', ({ dialogs }) => dialogs.pickFolder({ title: '', buttonLabel: '' }), null],
])('%s does not seem done, and the user reads why after the page has had its say', async (_name, ask, answer) => {
  const desktop = fakeShell();
  const said: string[] = [];
  const asked = Promise.resolve(ask(webShell(desktop, (sentence) => void said.push(sentence))));
  expect([await asked.catch(() => 'refused'), said]).toEqual([answer, []]);
  await expect.poll(() => said).toEqual([expect.stringContaining('todavía no funciona desde el navegador')]);
});
