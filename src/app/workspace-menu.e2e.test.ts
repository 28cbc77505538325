// Renaming, ordering and deleting workspaces through the real menus, down to the disk.
import { existsSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type App, startApp } from '../../test/app.ts';
import { atDesk, goTo, onDisk, onScreen, write } from '../../test/at-desk.ts';
import { chatFile } from '../../test/conversations.ts';
import { rewriteLayout, storedSpaces, storedWorkspaces } from '../../test/desk.ts';
import { isRunning } from '../../test/processes.ts';

const MENU = 'Espacio de trabajo';

async function quit({ main, gone }: App): Promise<void> {
  await main(({ context }) => void setImmediate(() => context.shell.lifecycle.quit()));
  await gone;
}

async function namesIn({ page }: App): Promise<string[]> {
  await page.waitForSelector('.panel');
  return page.locator('.ws-name').allTextContents();
}

test('removing only the workspace ends its agent, keeps files and chat, and no older layout brings it back', async () => {
  const app = await atDesk({ uno: ['a'], dos: ['b'] });
  const { page, world, holdNextTurn, gatedRun } = app;
  const older = storedWorkspaces(world);
  const notes = join(world.root, 'uno', 'notes.md');
  writeFileSync(notes, 'notas');
  holdNextTurn();
  await write(page, 0, 'Trabaja');
  const pid = await gatedRun();
  await goTo(page, 'dos');
  await page.click('#wsMenuBtn');
  await page.locator('#wsList').getByText('uno').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Eliminar espacio de trabajo' }).click();
  await page.getByRole('button', { name: 'Solo el espacio de trabajo' }).click();
  await expect.poll(() => isRunning(pid)).toBe(false);
  await expect.poll(() => onDisk(world, 'a')?.at(-1)).toMatch(/^⚠ Interrumpido/);
  await quit(app);
  expect([readFileSync(notes, 'utf8'), onDisk(world, 'a')?.slice(0, 3)]).toEqual([
    'notas',
    ['pregunta a', 'respuesta a', 'Trabaja'],
  ]);
  expect(storedSpaces(world)).toEqual({ dos: ['b'] });

  const again = await startApp({ world });
  expect(await namesIn(again)).toEqual(['dos']);
  rewriteLayout(world, [...older, { id: 'tres', name: 'tres', panels: [] }]);
  await again.control.choose(MENU, 'Renombrar espacio de trabajo');
  await again.page.fill('.ws-edit', 'Dos');
  await again.page.keyboard.press('Enter');
  await expect.poll(() => Object.keys(storedSpaces(world))).toEqual(['Dos', 'tres']);
});

test('deleting with files ends the agent, and takes the folder and its chats for good', async () => {
  const app = await atDesk({ uno: ['a'], dos: ['b'] });
  const { page, world, control, holdNextTurn, gatedRun } = app;
  holdNextTurn();
  await write(page, 0, 'Trabaja');
  const pid = await gatedRun();
  await control.choose(MENU, 'Eliminar espacio de trabajo');
  await page.getByRole('button', { name: 'Eliminar espacio de trabajo + todos sus archivos' }).click();
  await expect.poll(() => onScreen(page)).toEqual([['pregunta b', 'respuesta b']]);
  // The other workspace is in view before the files are gone.
  await expect.poll(() => page.textContent('#toast')).toBe('Espacio de trabajo y todos sus archivos eliminados.');
  expect([isRunning(pid), ...['uno', 'dos'].map((name) => existsSync(join(world.root, name)))]).toEqual([
    false,
    false,
    true,
  ]);
  await quit(app);
  expect([
    chatFile(world)
      .chats()
      .map(({ id }) => id),
    storedSpaces(world),
  ]).toEqual([['b'], { dos: ['b'] }]);
});

test('a folder that took the place of a workspace’s own is not deleted with it', async () => {
  const { page, world } = await atDesk({ uno: ['a'], dos: ['b'], tres: ['c'] });
  const at = (...names: string[]) => join(world.root, ...names);
  await page.evaluate((folder) => window.api.wsResolve(folder), at('dos'));
  await goTo(page, 'tres');
  renameSync(at('uno'), at('tres', 'uno'));
  renameSync(at('dos'), at('uno'));
  writeFileSync(at('uno', 'notes.md'), 'de dos');
  await page.click('#wsMenuBtn');
  await page.locator('#wsList').getByText('uno').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Eliminar espacio de trabajo' }).click();
  await page.click('#confirmYesPurge');
  await expect.poll(() => page.textContent('#toast')).toContain('otra distinta');
  expect([readFileSync(at('uno', 'notes.md'), 'utf8'), onDisk(world, 'a')?.length]).toEqual(['de dos', 2]);
});

test('a folder that another workspace reaches through a link is not deleted', async () => {
  const { page, world, control } = await atDesk({ uno: ['a'], dos: ['b'] });
  const [link, inner] = [join(world.root, 'dos'), join(world.root, 'uno', 'inner')];
  renameSync(link, inner);
  symlinkSync(inner, link);
  await control.choose(MENU, 'Eliminar espacio de trabajo');
  await page.click('#confirmYesPurge');
  await expect.poll(() => page.textContent('#toast')).toContain('“dos”');
  expect(existsSync(inner)).toBe(true);
});

test('a new name and a new order survive a restart', async () => {
  const app = await atDesk({ uno: ['a'], dos: ['b'], tres: [] });
  const { page, world, control } = app;
  await control.choose(MENU, 'Renombrar espacio de trabajo');
  await page.waitForSelector('.ws-edit:focus');
  await page.keyboard.type('Tienda\n');
  const chip = (name: string) => page.locator('#wsList .ws-chip', { hasText: name });
  await chip('tres').dragTo(chip('Tienda'), { targetPosition: { x: 40, y: 4 }, steps: 4 });
  await expect.poll(() => Object.keys(storedSpaces(world))).toEqual(['tres', 'Tienda', 'dos']);
  await quit(app);

  const again = await startApp({ world });
  expect(await namesIn(again)).toEqual(['tres', 'Tienda', 'dos']);
  expect(await again.page.textContent('#wsInView')).toBe('Tienda');
});

test('a window of half a screen has room for the name of the workspace', async () => {
  const { page } = await atDesk({ 'tienda nueva': ['a'] });
  await page.setViewportSize({ width: 960, height: 700 });
  const name = page.locator('#wsInView');
  expect(await name.textContent()).toBe('tienda nueva');
  expect(await name.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
});
