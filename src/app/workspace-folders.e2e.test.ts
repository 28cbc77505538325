// Workspaces and their folders on the real disk.
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { atDesk, onDisk, onScreen, write } from '../../test/at-desk.ts';
import { chatFile } from '../../test/conversations.ts';
import { storedSpaces } from '../../test/desk.ts';
import type { World } from '../../test/world.ts';
import { FOLDER_GONE } from '../turns/folder-gone.ts';

const regainFocus = (page: Page) => page.evaluate(() => void window.dispatchEvent(new Event('focus')));

const ranIn = (world: World) => world.claude.runs('turn').map(({ cwd }) => cwd);

const chatFolders = (world: World) => [
  ...new Set(
    chatFile(world)
      .chats()
      .map(({ folder }) => folder),
  ),
];

/** The workspace "uno" with the chat a, once the start has seen its folder and has done writing to it. */
async function atUno() {
  const app = await atDesk({ uno: ['a'] });
  const at = (name: string) => join(app.world.root, name);
  await app.page.evaluate((folder) => window.api.linkProjects([folder]), at('uno'));
  await expect.poll(() => existsSync(join(app.world.profile, 'folder-inodes.json'))).toBe(true);
  return { ...app, at };
}

test('a new workspace opens with four empty panels, and its agents work in its folder', async () => {
  const { page, world, control, at } = await atUno();
  mkdirSync(at('Mi web'));
  await control.answerNextDialog(at('Mi web'));
  await control.choose('Espacio de trabajo', 'Nuevo espacio de trabajo');
  await expect.poll(() => onScreen(page)).toEqual([[], [], [], []]);
  await write(page, 0, 'Hola');
  await expect.poll(() => ranIn(world)).toEqual([at('Mi web')]);
  await expect
    .poll(() => storedSpaces(world))
    .toEqual({ uno: ['a'], 'Mi web': [expect.any(String), null, null, null] });
});

test('a renamed folder is followed with its chats, also when the window never lost the focus', async () => {
  const { page, world, at } = await atUno();
  renameSync(at('uno'), at('dos'));
  await regainFocus(page);
  await expect.poll(() => chatFolders(world)).toEqual([at('dos')]);
  await page.click('#historyBtn');
  expect(await page.textContent('#historyItems')).toContain('Chat closed');
  await page.keyboard.press('Escape');

  renameSync(at('dos'), at('tres'));
  await write(page, 0, 'Sigue');
  await expect.poll(() => onDisk(world, 'a')?.slice(2)).toEqual(['Sigue', 'Done.']);
  expect([ranIn(world), chatFolders(world)]).toEqual([[at('tres')], [at('tres')]]);
  expect([existsSync(at('uno')), existsSync(at('dos'))]).toEqual([false, false]);
});

test('a deleted folder locks its workspace, whatever appears beside it, until the user locates one', async () => {
  const { page, world, control, at } = await atUno();
  rmSync(at('uno'), { recursive: true });
  mkdirSync(at('vecina'));
  await write(page, 0, 'Borra todo');
  await page.waitForSelector('#wsLock');
  await expect.poll(() => onDisk(world, 'a')?.slice(2)).toEqual(['Borra todo', expect.stringMatching(/^⚠ La carpeta/)]);
  expect([ranIn(world), chatFolders(world), existsSync(at('uno'))]).toEqual([[], [at('uno')], false]);

  mkdirSync(at('copia'));
  await control.answerNextDialog(at('copia'));
  await page.getByRole('button', { name: 'Localizar carpeta' }).click();
  await page.waitForSelector('#wsLock', { state: 'hidden' });
  await expect.poll(() => chatFolders(world)).toEqual([at('copia')]);
  expect(storedSpaces(world)).toEqual({ copia: ['a'] });
  await write(page, 0, 'Sigue');
  await expect.poll(() => ranIn(world)).toEqual([at('copia')]);
});

test('a turn whose folder goes while it waits for a slot runs nowhere else', async () => {
  const { page, world, main, at } = await atUno();
  await main(({ context }, folder) => {
    const { slots } = context.agents;
    const { withSlot } = slots;
    slots.withSlot = ((...args: Parameters<typeof withSlot>) => {
      context.services.fs.rmSync(folder, { recursive: true, force: true });
      return withSlot(...args);
    }) as typeof withSlot;
  }, at('uno'));
  await write(page, 0, 'Borra todo');
  await expect.poll(() => onDisk(world, 'a')?.slice(2)).toEqual(['Borra todo', expect.stringContaining(FOLDER_GONE)]);
  expect(ranIn(world)).toEqual([]);
});
