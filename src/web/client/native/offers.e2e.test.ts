import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { openMirrored } from '../../../../test/mirrored.ts';
import { inControl, sharedBrowser } from '../../../../test/web.ts';
import { openDesk } from '../../../../test/web-desk.ts';

const browser = await sharedBrowser();

test('what the application copies reaches the tab in use, and the others neither copy nor ask', async () => {
  const { desk } = openDesk(testContext());
  const { page: idle } = await openMirrored(browser, '<!doctype html><body>hola', desk);
  const used = await browser.newPage();
  await used.goto(idle.url());
  await inControl(used);
  await idle.locator('#web-root[aria-busy="true"]').waitFor({ state: 'attached' });
  for (const tab of [idle, used]) {
    await tab.evaluate(() => {
      const copied: string[] = [];
      Object.assign(window, { copied });
      navigator.clipboard.writeText = async (text) => void copied.push(text);
    });
  }
  const copied = () => Promise.all([idle, used].map((tab) => tab.evaluate(() => Reflect.get(window, 'copied'))));
  desk.offer({ kind: 'clipboard', text: 'ñandú' });
  await expect.poll(copied).toEqual([[], ['ñandú']]);
  await expect.poll(() => desk.state().links).toEqual([]);
  expect([await copied(), await idle.locator('#web-tools').isVisible()]).toEqual([[[], ['ñandú']], false]);
});

test('a backup that the browser does not let through can be fetched by hand', async () => {
  const { desk } = openDesk(testContext());
  const { page } = await openMirrored(browser, '<!doctype html><body>hola', desk);
  const downloads: string[] = [];
  page.on('download', (download) => void downloads.push(download.url()));
  desk.offer({ kind: 'download', url: '/backup/id', isBackup: true });
  await expect.poll(() => downloads).toHaveLength(1);
  await page.keyboard.press('F10');
  await page.getByRole('button', { name: 'Descargar archivo' }).click();
  await expect.poll(() => downloads).toHaveLength(2);
  await expect.poll(() => desk.state().links).toEqual([]);
});

test('a file and a folder whose names would like to be more are listed by these names', async () => {
  const context = testContext();
  const { desk } = openDesk(context);
  const folder = join(context.world.root, 'uno');
  const hostile = '<img src=x onerror="ran=1">';
  mkdirSync(join(folder, hostile), { recursive: true });
  writeFileSync(join(folder, `${hostile}.txt`), '');
  const { page } = await openMirrored(browser, '<!doctype html><body>hola', desk);
  desk.offerPath(folder);
  await page.getByRole('button', { name: `📁 ${hostile}`, exact: true }).waitFor();
  expect(await page.getByRole('dialog').getByRole('link').textContent()).toBe(`↓ ${hostile}.txt`);
  const made = () => [Reflect.get(window, 'ran'), document.querySelectorAll('[onerror]').length];
  expect(await page.evaluate(made)).toEqual([undefined, 0]);
});
