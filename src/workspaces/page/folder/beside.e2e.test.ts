import { mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../../../test/app.ts';
import { answered, goTo, onScreen } from '../../../../test/at-desk.ts';
import { chatFile } from '../../../../test/conversations.ts';
import { setDesk, storedWorkspaces } from '../../../../test/desk.ts';
import { put } from '../../../../test/files.ts';
import { pointAtRoot } from '../../../../test/profile.ts';
import { createWorld } from '../../../../test/world.ts';

test('on another computer, whoever locates one workspace has located all, with their chats', async () => {
  const there = createWorld();
  setDesk(there, { uno: ['a'], dos: ['b'], fuera: [] }, [answered('a'), answered('b')]);
  const world = { ...there, root: join(there.home, 'Trabajo/Telvano') };
  mkdirSync(join(there.home, 'Trabajo'));
  renameSync(there.root, world.root);
  renameSync(join(world.root, 'fuera'), join(world.root, 'otra'));
  pointAtRoot(world);
  // As the first start on that computer notes a root that it has not made.
  put(world.root, { '.zuv/root-id': 'zuv-brought' });
  put(world.profile, { 'known-workspaces.json': JSON.stringify({ 'zuv-brought': {} }) });
  const { page, control } = await startApp({ world });
  await page.waitForSelector('#wsLock');
  expect(await page.textContent('#wsLockText')).toContain('“uno”: su carpeta se movió o se eliminó');
  await control.answerNextDialog(join(world.root, 'uno'));
  await page.getByRole('button', { name: 'Localizar carpeta' }).click();
  await page.getByText('También he encontrado “dos”.').waitFor();
  await page.waitForSelector('#wsLock', { state: 'hidden' });

  const folderOf = (name: string) => join(world.root, name);
  await expect
    .poll(() => storedWorkspaces(world).map(({ folder }) => folder))
    .toEqual([folderOf('uno'), folderOf('dos'), join(there.root, 'fuera')]);
  await expect
    .poll(() =>
      chatFile(world)
        .chats()
        .map(({ folder }) => folder),
    )
    .toEqual([folderOf('uno'), folderOf('dos')]);
  await goTo(page, 'dos');
  await expect.poll(() => onScreen(page)).toEqual([['pregunta b', 'respuesta b']]);
  expect(await page.isVisible('#wsLock')).toBe(false);
});
