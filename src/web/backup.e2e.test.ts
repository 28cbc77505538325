// The whole way of a backup: from the menu in a browser to another computer, while its user goes on writing.
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { answered, panelAt } from '../../test/at-desk.ts';
import { boardOf, cardOf, places, putBoard } from '../../test/board-file.ts';
import { setDesk } from '../../test/desk.ts';
import { arrived, startWeb } from '../../test/web.ts';
import { createWorld } from '../../test/world.ts';
import { MiB } from '../base/sizes.ts';

test('a backup made while its user types opens on an empty computer as he left it', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  putBoard(world, boardOf({ waiting: [cardOf('pintar')] }));
  // Random bytes hardly shrink when packed, so the archive stays near 60 MiB and takes a while to
  // make and fetch.
  writeFileSync(join(world.root, 'uno', 'film'), randomBytes(60 * MiB));
  const web = await startWeb({ world });
  const page = await web.open();
  await web.server.main(({ context }) => context.stores.vault.setEntry({ name: 'llave' }, 'muy secreta'));
  const composer = panelAt(page, 0).locator('textarea');
  await composer.click();
  await page.keyboard.type('pinta');
  // These five letters have reached the server before the export starts, so the backup has to hold
  // them.
  await arrived(web, page, 'pinta');

  // Waiting starts before the menu is used, otherwise a quick download could come before anyone
  // listens for it.
  const downloading = page.waitForEvent('download', { timeout: 60_000 });
  await page.keyboard.press('F10');
  await page.getByLabel('Menú de aplicación').selectOption('Ajustes › Exportar…');
  await composer.click();
  // 21 characters at 50 ms each are about a second of typing after the export was chosen.
  await page.keyboard.type(' la casa, y la puerta', { delay: 50 });
  const download = await downloading;
  expect(download.suggestedFilename()).toMatch(/^Telvano-\d{4}-\d\d-\d\d\.tar\.gz$/);
  // This waits for the end of the download, so the server is not killed while it still sends.
  const archive = await download.path();
  await web.server.kill();

  // The new home has the same path as the old one, because the archive is unpacked from the root
  // and its names lead back there.
  renameSync(world.home, `${world.home}-gone`);
  mkdirSync(world.home);
  // The excluded file is not restored, so what is checked below has to come from the rest of the
  // archive.
  execFileSync('tar', ['-xzf', archive, '-C', '/', '--exclude=ZUV-web-state.json']);
  await web.restart();
  const restored = await web.open();
  await expect.poll(() => panelAt(restored, 0).locator('.messages').innerText()).toContain('respuesta a');
  // Only the beginning is certain: how many of the later words got into the backup depends on when
  // it read them.
  await expect.poll(() => panelAt(restored, 0).locator('textarea').inputValue()).toMatch(/^pinta/);
  await restored.click('#tbKanban');
  await expect.poll(() => places(restored)).toContain('pintar');
  // The entry was set without a group and is found under "general". Reading it as plain text shows
  // that the restored vault opens.
  const secret = web.server.main(({ context }) => context.stores.vault.loadVault().get('general')?.get('llave')?.data);
  expect(await secret).toBe('muy secreta');
});
