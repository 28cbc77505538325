// The data root on the real disk, under the whole application.
import { mkdirSync, readdirSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { atDesk, onDisk } from '../../../test/at-desk.ts';
import { chatFile } from '../../../test/conversations.ts';
import { storedSpaces, storedWorkspaces } from '../../../test/desk.ts';

const NOTICE = 'No se encuentra tu carpeta de Telvano';

const spacesOf = (page: Page) =>
  page.evaluate(() => window.zuv.workspaceState.WORKSPACES.map(({ name, folder }) => [name, folder]));

const indexOf = (page: Page) =>
  page.evaluate(() => window.zuv.chatState.conversations.map(({ id, folder }) => [id, folder]));

test('a drive that is pulled gets back everything, and nothing goes into its mount point', async () => {
  const { page, world } = await atDesk({ uno: ['a'], dos: [] });
  const drive = join(world.folder, 'drive');
  renameSync(world.root, drive);
  mkdirSync(world.root);
  await page.getByText(NOTICE).waitFor();
  await page.evaluate(() => {
    window.zuv.workspaceState.WORKSPACES.reverse();
    window.dispatchEvent(new Event('beforeunload'));
  });
  await page.reload();
  await page.getByText(NOTICE).waitFor();
  expect(readdirSync(world.root)).toEqual([]);

  rmdirSync(world.root);
  renameSync(drive, world.root);
  await page.getByText(NOTICE).waitFor({ state: 'hidden' });
  await expect.poll(() => Object.keys(storedSpaces(world))).toEqual(['dos', 'uno']);
  expect(onDisk(world, 'a')).toHaveLength(2);
});

test('an export copy works on its own files, in the profile that made it, and leaves the original as it was', async () => {
  const app = await atDesk({ uno: ['a'] });
  const { world } = app;
  const answer = await app.page.evaluate((folder) => window.api.zuvExport({ ...localStorage }, folder), world.home);
  if (!answer.ok) expect.fail(answer.error);
  const original = [['uno', join(world.root, 'uno')]];
  await app.page.evaluate(() => localStorage.setItem('loops', '["original"]'));

  async function moveTo(running: Pick<typeof app, 'control' | 'exitCode' | 'relaunched'>, folder: string) {
    await running.control.answerNextDialog(folder);
    await running.control.choose('Telvano', 'Cambiar carpeta de Telvano…');
    expect(await running.exitCode).toBe(0);
    const next = await running.relaunched();
    return { ...next, page: await next.openPage() };
  }
  const copy = await moveTo(app, answer.path);
  await expect.poll(() => indexOf(copy.page)).toContainEqual(['a', join(answer.path, 'uno')]);
  expect(await spacesOf(copy.page)).toEqual([['uno', join(answer.path, 'uno')]]);
  expect(await copy.page.evaluate(() => localStorage.getItem('loops'))).toBeNull();
  expect(storedWorkspaces({ ...world, root: answer.path })).toMatchObject([{ folder: join(answer.path, 'uno') }]);
  await copy.kill();

  // By hand, as a user may who knows the file.
  writeFileSync(join(world.profile, 'zuv-root'), world.root);
  const { page } = await startApp({ world });
  expect([await spacesOf(page), await page.evaluate(() => localStorage.getItem('loops'))]).toEqual([
    original,
    '["original"]',
  ]);
});

test('a deletion that was cut short is finished whole by the next start, which says so', async () => {
  const first = await atDesk({ uno: ['a'], dos: ['b'] });
  const { world } = first;
  await first.page.evaluate((folder) => window.api.purgeWorkspace(folder), join(world.root, 'uno'));
  await first.kill();

  const { page } = await startApp({ world });
  await page.getByText('Se ha terminado de eliminar “uno”').waitFor();
  expect(await spacesOf(page)).toEqual([['dos', join(world.root, 'dos')]]);
  await expect
    .poll(() =>
      chatFile(world)
        .chats()
        .map(({ id }) => id),
    )
    .toEqual(['b']);
  expect(await indexOf(page)).toEqual([['b', join(world.root, 'dos')]]);
});
