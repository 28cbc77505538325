import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { atDesk, onDisk, onScreen } from '../../test/at-desk.ts';
import { chatFile } from '../../test/conversations.ts';
import { storedSpaces } from '../../test/desk.ts';
import { filesIn, put } from '../../test/files.ts';
import { errorLog } from '../../test/profile.ts';

const transcript = (cwd: string, question: string) =>
  [
    { type: 'user', cwd, message: { content: question } },
    { type: 'assistant', message: { content: [{ type: 'text', text: 'Hecho.' }] } },
  ]
    .map((line) => JSON.stringify(line))
    .join('\n');

test('a Claude Code project becomes a workspace whose chats open from the history, also after a restart', async () => {
  const { page, world, control, exitCode } = await atDesk({ uno: ['a'] });
  const [source, target] = [join(world.home, 'tienda'), join(world.root, 'nueva')];
  put(world.home, {
    'tienda/CLAUDE.md': 'Sé breve.',
    '.claude/projects/-tienda/1.jsonl': transcript(source, '# Arregla el carrito'),
    '.claude/projects/-tienda/2.jsonl': transcript(source, 'Sube los precios'),
  });
  mkdirSync(target);

  await control.choose('Ajustes', 'Importar', 'VS Code / Claude Code');
  await page.getByLabel('tienda').check();
  await page.fill('#importPrefix', 'APP:');
  await control.answerNextDialog(target);
  await page.click('#importRun');
  await page.getByText('2 chats importados').waitFor();
  expect(chatFile(world).chats().slice(2)).toMatchObject([
    { title: 'APP: Arregla el carrito', folder: target },
    { title: 'APP: Sube los precios', folder: target },
  ]);
  expect(readFileSync(join(target, 'PROMPT.md'), 'utf8')).toBe('Sé breve.');
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA');

  await page.click('#historyBtn');
  await page.getByRole('button', { name: 'APP: Sube los precios' }).click();
  await expect.poll(() => onScreen(page)).toContainEqual(['Sube los precios', 'Hecho.']);
  await control.choose('Telvano', 'Salir de Telvano');
  await exitCode;

  const next = await startApp({ world });
  await expect.poll(() => onScreen(next.page)).toContainEqual(['Sube los precios', 'Hecho.']);
  expect(storedSpaces(world)).toEqual({ uno: ['a'], nueva: expect.arrayContaining([expect.any(String)]) });
  expect([onDisk(world, 'closed')?.length, errorLog(world)]).toEqual([2, []]);
});

test('an export is refused inside the data root, and outside it holds chats, layout and page state', async () => {
  const { page, world, control } = await atDesk({ uno: ['a'] });
  async function exportTo(folder: string, told: string): Promise<void> {
    await control.answerNextDialog(folder);
    await control.choose('Ajustes', 'Exportar…');
    await page.getByText(told).waitFor();
  }
  await exportTo(join(world.root, 'uno'), 'Elige una carpeta FUERA de la carpeta raíz de datos.');

  const disk = join(world.home, 'disco');
  mkdirSync(disk);
  await exportTo(disk, `Copia guardada en ${disk}/Telvano-copia-`);
  const copy = filesIn(join(disk, String(readdirSync(disk)[0])));
  expect(copy['.zuv/conversations.json']).toContain('respuesta a');
  expect(copy['.zuv/ui-keys.json']).toContain('uno');
  expect(JSON.parse(String(copy['.zuv/zuv-state.json'])).state).toMatchObject({ activeWorkspace: 'uno' });
  expect(errorLog(world)).toEqual([]);
});
