// What a desktop does for the application, done by a browser elsewhere.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { goTo, panelAt } from '../../test/at-desk.ts';
import { said } from '../../test/conversations.ts';
import { setDesk, storedSpaces, storedWorkspaces } from '../../test/desk.ts';
import { put } from '../../test/files.ts';
import { pointAtRoot } from '../../test/profile.ts';
import { startWeb } from '../../test/web.ts';
import { createWorld } from '../../test/world.ts';

// The steps share one page and one world, so their order counts. The notes are on disk and the
// account is signed in before the server starts, and signing out comes last because it changes
// what the page offers.
test('a copied command, files that keep their names, a workspace in a new folder, and a provider to sign out of', async () => {
  const text = 'Mira [el informe](notas/año ñ.txt) y [la foto](notas/año ñ.png):\n\n```sh\nnpm run ñandú\n```';
  const messages = [said('Hola'), said(text, { role: 'assistant' })];
  const world = setDesk(createWorld(), { uno: ['a'] }, [{ id: 'a', title: 'A', updatedAt: 1, messages }]);
  const notes = join(world.root, 'uno/notas');
  mkdirSync(notes);
  // Each file holds its own name, so a download that mixed up the two would show in its bytes as
  // well as in its name. The space and the ñ have to survive the link, the request and the
  // suggested file name.
  for (const name of ['año ñ.txt', 'año ñ.png']) writeFileSync(join(notes, name), `bytes of ${name}`);
  world.claude.signIn();
  const web = await startWeb({ world });
  const page = await web.open();
  // The page reads the clipboard back further down, which the browser refuses a page without this
  // permission.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);

  await page.click('.code-copy');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('npm run ñandú');

  for (const [link, name] of [
    ['el informe', 'año ñ.txt'],
    ['la foto', 'año ñ.png'],
  ] as const) {
    // Listening starts before the click, since a download that began earlier than the wait would
    // be missed.
    const downloading = page.waitForEvent('download');
    await page.getByText(link, { exact: true }).click();
    const download = await downloading;
    expect(download.suggestedFilename()).toBe(name);
    expect(readFileSync(await download.path(), 'utf8')).toBe(`bytes of ${name}`);
  }
  await page.locator('.file-reveal').first().click();
  const files = page.getByRole('dialog', { name: 'Archivos del servidor' });
  await expect.poll(() => files.getByRole('link').allTextContents()).toEqual(['↓ año ñ.png', '↓ año ñ.txt']);
  await page.keyboard.press('Escape');
  await files.waitFor({ state: 'detached' });

  await page.keyboard.press('F10');
  await page.getByLabel('Menú de aplicación').selectOption({ label: 'Espacio de trabajo › Nuevo espacio de trabajo' });
  // The words are typed without a click, so they go wherever the dialog has put the focus. Waiting
  // for the listed folder keeps them from being typed before the dialog is filled.
  await page.getByRole('dialog', { name: 'Carpeta del nuevo espacio de trabajo' }).getByText('📁 uno').waitFor();
  await page.keyboard.type('Mi web');
  await page.keyboard.press('Enter');
  // The first Enter ends with the focus on this button, and the second presses it. Without the
  // wait the second could arrive while the focus is still elsewhere.
  await expect.poll(() => page.locator(':focus').textContent()).toBe('Seleccionar esta carpeta');
  await page.keyboard.press('Enter');
  await expect.poll(() => Object.keys(storedSpaces(world))).toEqual(['uno', 'Mi web']);
  await goTo(page, 'uno');
  await page.getByText('el informe', { exact: true }).waitFor();
  // isVisible answers at once and does not wait, so it comes after the chat is back in view.
  expect(await page.locator('#web-tools').isVisible()).toBe(false);

  await page.keyboard.press('F10');
  await page.getByLabel('Menú de aplicación').selectOption({ label: 'Cuentas › Cerrar sesión de Claude' });
  await page.getByRole('button', { name: 'Iniciar sesión con Claude' }).waitFor();
  await page.click('#web-tools-open');
  await page.getByLabel('Menú de aplicación').selectOption({ label: 'Cuentas › Iniciar sesión con Claude' });
  await page.getByRole('link', { name: 'Abrir autorización' }).waitFor();
});

test('what an agent makes in the first workspace comes to the browser, and what lies elsewhere says so', async () => {
  const world = createWorld();
  pointAtRoot(world);
  world.claude.signIn();
  // The file does exist, so the notice expected at the end is about where it lies and not about
  // its absence.
  put(world.home, { 'fuera.txt': 'x' });
  const web = await startWeb({ world });
  const page = await web.open();
  // The agent's turn is laid down before the message that sets it off. One link is relative to the
  // workspace folder, the other an absolute path outside the data folder.
  world.claude.script([
    { do: 'shell', command: 'printf "Dos kilos" > compra.txt' },
    { do: 'say', text: `Mira [la compra](compra.txt) y [la otra](${world.home}/fuera.txt).` },
  ]);
  await panelAt(page, 0).locator('textarea').click();
  await page.keyboard.type('Haz la lista');
  await page.keyboard.press('Enter');
  const downloading = page.waitForEvent('download');
  await page.getByText('la compra', { exact: true }).click();
  expect(readFileSync(await (await downloading).path(), 'utf8')).toBe('Dos kilos');
  expect(readFileSync(join(world.root, 'Workspace 1/compra.txt'), 'utf8')).toBe('Dos kilos');
  await page.getByText('la otra', { exact: true }).click();
  await page.getByText('fuera de la carpeta de datos').first().waitFor();
  expect(storedWorkspaces(world)).toMatchObject([{ name: 'Workspace 1', folder: join(world.root, 'Workspace 1') }]);
});
