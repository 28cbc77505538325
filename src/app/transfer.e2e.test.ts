/*
 * Drives the running application through its menus and page to bring chats in from other coding
 * tools and to carry the whole data root out to another folder. The tests start from a desk with
 * workspace `uno` and chat `a`, plant source files under the world's home, act as a user would,
 * and then compare the screen with the stored files. Dialog answers are queued before the step
 * that opens the dialog. Where a second application starts, the first must have exited, because
 * the new one reads what the old one left on the disk.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { atDesk, onDisk, onScreen, write } from '../../test/at-desk.ts';
import { chatFile } from '../../test/conversations.ts';
import { storedSpaces, storedWorkspaces } from '../../test/desk.ts';
import { filesIn, put } from '../../test/files.ts';
import { errorLog, pointAtRoot } from '../../test/profile.ts';
import { createWorld } from '../../test/world.ts';

/**
 * Builds one JSON object per line: a user line for each question, then a single assistant line.
 * Two questions therefore give three lines and only one answer.
 */
const transcript = (cwd: string, ...questions: string[]) =>
  [
    ...questions.map((content) => ({ type: 'user', cwd, message: { content } })),
    { type: 'assistant', message: { content: [{ type: 'text', text: 'Hecho.' }] } },
  ]
    .map((line) => JSON.stringify(line))
    .join('\n');

test('a Claude Code project becomes a workspace whose chats open from the history, also after a restart', async () => {
  const { page, world, control, exitCode } = await atDesk({ uno: ['a'] });
  const [source, target] = [join(world.home, 'tienda'), join(world.root, 'nueva')];
  put(world.home, {
    'tienda/CLAUDE.md': 'Sé breve.',
    'tienda/.claude/skills/precios/SKILL.md': '# Precios',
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
  // Skills go into the root's shared `.zuv` folder, not into the target workspace, which is why
  // they need a consent of their own.
  const everybodys = join(world.root, '.zuv/skills/precios/SKILL.md');
  await page.locator('#confirmNames', { hasText: 'Skills: precios' }).waitFor();
  // Checked while the question is still open: the chats are already in, but the skill must not be
  // copied before the user allows it.
  expect(existsSync(everybodys)).toBe(false);
  await page.getByRole('button', { name: 'Permitir', exact: true }).click();
  await expect.poll(() => existsSync(everybodys)).toBe(true);
  // The desk's own chats come first in the store and are skipped. The heading mark of '# Arregla
  // el carrito' is dropped from the title and the prefix is put before it.
  expect(chatFile(world).chats().slice(2)).toMatchObject([
    { title: 'APP: Arregla el carrito', folder: target },
    { title: 'APP: Sube los precios', folder: target },
  ]);
  expect(readFileSync(join(target, 'PROMPT.md'), 'utf8')).toBe('Sé breve.');
  expect(await page.locator('#historyItems :focus').textContent()).toContain('APP: ');
  await page.getByRole('button', { name: 'APP: Sube los precios' }).click();
  // The prefix belongs to the title alone; the message itself is shown as it was asked.
  await expect.poll(() => onScreen(page)).toContainEqual(['Sube los precios', 'Hecho.']);
  await control.choose('Telvano', 'Salir de Telvano');
  await exitCode;

  const next = await startApp({ world });
  await expect.poll(() => onScreen(next.page)).toContainEqual(['Sube los precios', 'Hecho.']);
  // The ids of imported chats are made during the import, so the check asks only that the new
  // workspace holds at least one string.
  expect(storedSpaces(world)).toEqual({ uno: ['a'], nueva: expect.arrayContaining([expect.any(String)]) });
  expect([onDisk(world, 'closed')?.length, errorLog(world)]).toEqual([2, []]);
});

test('chats of both tools keep their titles when the user goes on with them', async () => {
  const { page, world, control } = await atDesk({ uno: ['a'] });
  const cursor = join(world.home, '.config/Cursor/User/globalStorage');
  const composer = JSON.stringify({ composerId: 'k', name: 'Estilos', conversation: [{ type: 2, text: 'Hecho.' }] });
  mkdirSync(cursor, { recursive: true });
  // The JSON is pasted between single quotes in the SQL, so no text in `composer` may contain a
  // single quote.
  execFileSync('sqlite3', [join(cursor, 'state.vscdb')], {
    input: `CREATE TABLE cursorDiskKV (key, value); INSERT INTO cursorDiskKV VALUES ('composerData:k', '${composer}');`,
    env: world.env,
  });
  put(world.home, {
    '.claude/projects/-web/1.jsonl': transcript('', '<command-name>/clear</command-name>', 'Precios'),
  });

  for (const [tool, title] of Object.entries({ Cursor: 'Estilos', 'VS Code / Claude Code': 'Precios' })) {
    const folder = join(world.root, title.toLowerCase());
    mkdirSync(folder);
    await control.choose('Ajustes', 'Importar', tool);
    await page.getByLabel('Seleccionar todo').check();
    await control.answerNextDialog(folder);
    await page.click('#importRun');
    await page.locator('#historyItems').getByText(title).click();
    await expect.poll(async () => (await onScreen(page))[0]).toContain('Hecho.');
    await write(page, 0, 'Sigue');
    const stored = () => chatFile(world).chats().at(-1);
    // The new answer is 'Done.' while the imported one is 'Hecho.', so old text cannot satisfy
    // this poll.
    await expect.poll(() => stored()?.messages?.at(-1)?.content).toBe('Done.');
    expect(stored()).toMatchObject({ title, folder });
  }
});

test('an export is refused inside the data root, and one made outside it opens in a new profile', async () => {
  const { page, world, control, exitCode } = await atDesk({ uno: ['a'] });
  async function exportTo(folder: string, told: string): Promise<void> {
    await control.answerNextDialog(folder);
    await control.choose('Ajustes', 'Exportar…');
    await page.getByText(told).waitFor();
  }
  await exportTo(join(world.root, 'uno'), 'Elige una carpeta FUERA de la carpeta raíz de datos.');

  const disk = join(world.home, 'disco');
  mkdirSync(disk);
  await exportTo(disk, `Copia guardada en ${disk}/Telvano-copia-`);
  // The folder was empty before the export, so its only entry is the copy, whose full name is not
  // known beforehand.
  const root = join(disk, String(readdirSync(disk)[0]));
  const copy = filesIn(root);
  expect(copy['.zuv/conversations.json']).toContain('respuesta a');
  expect(copy['.zuv/ui-keys.json']).toContain('uno');
  expect(JSON.parse(String(copy['.zuv/zuv-state.json'])).state).toMatchObject({ activeWorkspace: 'uno' });
  expect(errorLog(world)).toEqual([]);
  await control.choose('Telvano', 'Salir de Telvano');
  await exitCode;

  // A fresh world in everything but its root, which is the exported copy. The profile must be
  // pointed there before the application starts.
  const elsewhere = { ...createWorld(), root };
  pointAtRoot(elsewhere);
  const next = await startApp({ world: elsewhere, signedIn: true });
  await expect.poll(() => onScreen(next.page)).toEqual([['pregunta a', 'respuesta a']]);
  const folders = () => [...storedWorkspaces(elsewhere), ...chatFile(elsewhere).chats()].map(({ folder }) => folder);
  // Workspace and chat records together make three, and each must name the folder inside the copy.
  // A record that kept the old root's path would fail here.
  await expect.poll(folders).toEqual(Array(3).fill(join(root, 'uno')));
  expect(errorLog(elsewhere)).toEqual([]);
});
