// What stands beside the server's page, with the real desk behind it.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { held } from '../../../../test/held.ts';
import { openMirrored } from '../../../../test/mirrored.ts';
import { sharedBrowser } from '../../../../test/web.ts';
import { attemptAtClaude, openDesk } from '../../../../test/web-desk.ts';
import type { HostAnswer } from '../../main/ports.ts';
import type { AuthAttempt } from '../../records.ts';

const MARKUP = '<!doctype html><body><textarea id="composer" rows="1"></textarea>';

const browser = await sharedBrowser();

function setUp() {
  const context = testContext();
  const { desk } = openDesk(context);
  const { root } = context.world;
  for (const name of ['uno', 'dos']) mkdirSync(join(root, name));
  return { ...context, desk, root, question: { title: 'Carpeta nueva', buttonLabel: '', defaultPath: root } };
}

const overlay = (page: Page) => page.getByRole('dialog', { name: 'Carpeta nueva' });
const notice = (page: Page) => page.locator('#web-notice').textContent();
const composer = (page: Page) => page.locator('#composer');

test('a question for a new folder is answered by keyboard alone, and nothing of that gets into the chat behind it', async () => {
  const { desk, root, question } = setUp();
  const { page } = await openMirrored(browser, MARKUP, desk);
  await composer(page).click();
  await page.keyboard.type('hola ');
  const picked = desk.pickFolder({ ...question, message: 'Nada se copia.', newFolder: 'uno' });
  await overlay(page).getByRole('button', { name: '📁 uno' }).waitFor();
  expect(await overlay(page).getByText('Nada se copia.').isVisible()).toBe(true);
  expect(await page.getByPlaceholder('Nombre de nueva carpeta').inputValue()).toBe('uno 2');
  // The data root itself is no answer.
  expect(await overlay(page).getByRole('button', { name: 'Seleccionar' }).count()).toBe(0);
  await page.keyboard.type('uno');
  await page.keyboard.press('Enter');
  await expect.poll(() => notice(page)).toBe('La carpeta ya existe');
  await page.keyboard.type(' más');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator(':focus').textContent()).toBe('Seleccionar esta carpeta');
  await page.keyboard.press('Enter');
  expect(await picked).toBe(join(root, 'uno más'));
  await overlay(page).waitFor({ state: 'detached' });
  await page.keyboard.type('mundo');
  expect(await composer(page).inputValue()).toBe('hola mundo');
});

test('a question goes with Escape, with "Detener todo", and when the server has given it up', async () => {
  const { desk, question } = setUp();
  const { page } = await openMirrored(browser, MARKUP, desk);
  for (const leave of [
    async () => {
      await page.keyboard.press('F10');
      expect(await page.locator('#web-tools').isVisible()).toBe(false);
      await page.keyboard.press('Escape');
    },
    () => overlay(page).getByRole('button', { name: 'Detener todo' }).click(),
    async () => desk.dismiss(),
  ]) {
    const picked = desk.pickFolder(question);
    await overlay(page).getByRole('button', { name: '📁 uno' }).waitFor();
    await leave();
    expect(await picked).toBeNull();
    await overlay(page).waitFor({ state: 'detached' });
  }
});

test('a slow answer about one folder does not cover the next, and a line that breaks costs no place', async () => {
  const { desk, root, question } = setUp();
  const slow = held<void>();
  const uno = async (action: HostAnswer) => {
    const listing = await desk.perform(action);
    if (JSON.stringify(listing.current ?? '').includes('/uno')) await slow.promise;
    return listing;
  };
  const { page, line } = await openMirrored(browser, MARKUP, { ...desk, perform: uno });
  const picked = desk.pickFolder(question);
  const path = overlay(page).locator('.web-folder-path');
  await overlay(page).getByRole('button', { name: '📁 uno' }).click();
  await overlay(page).getByRole('button', { name: '📁 dos' }).click();
  await expect.poll(() => path.textContent()).toBe(join(root, 'dos'));
  slow.end(undefined);
  await overlay(page).getByPlaceholder('Nombre de nueva carpeta').fill('a medias');
  expect(await path.textContent()).toBe(join(root, 'dos'));
  line.isUp = false;
  await overlay(page).waitFor({ state: 'detached', timeout: 20_000 });
  line.isUp = true;
  await expect.poll(() => path.textContent(), { timeout: 20_000 }).toBe(join(root, 'dos'));
  expect(await overlay(page).getByPlaceholder('Nombre de nueva carpeta').inputValue()).toBe('a medias');
  await overlay(page).getByRole('button', { name: 'Seleccionar esta carpeta' }).click();
  expect(await picked).toBe(join(root, 'dos'));
});

test('a press ahead of a slow line means the folder that was pressed before it, and a lost list can be had again', async () => {
  const { desk, root, question } = setUp();
  const { page } = await openMirrored(browser, MARKUP, desk);
  let lists = 0;
  await page.route('**/native', (route) => {
    if (!route.request().postData()?.includes('"list"')) return route.continue();
    lists++;
    if (lists === 1) return route.abort();
    // The third one never comes.
    return lists === 2 ? route.continue() : undefined;
  });
  const picked = desk.pickFolder(question);
  await overlay(page).getByRole('button', { name: 'Volver a intentarlo' }).click();
  await overlay(page).getByRole('button', { name: '📁 uno' }).click();
  await overlay(page).getByRole('button', { name: 'Seleccionar esta carpeta' }).click();
  expect(await picked).toBe(join(root, 'uno'));
});

test('half a code outlives a line that breaks, but not its sign-in, and a new start of the server is told', async () => {
  const { desk } = setUp();
  let [auth, epoch]: [AuthAttempt | null, string] = [attemptAtClaude, 'one'];
  const state = () => ({ ...desk.state(), auth, epoch });
  const { page, line } = await openMirrored(browser, MARKUP, { ...desk, state });
  const field = page.getByRole('dialog', { name: 'Conectar claude' }).getByLabel('Código de autorización');
  await field.fill('half');
  line.isUp = false;
  await field.waitFor({ state: 'detached', timeout: 20_000 });
  line.isUp = true;
  await expect.poll(() => field.inputValue()).toBe('half');
  auth = { ...attemptAtClaude, id: 'two' };
  await expect.poll(() => field.inputValue()).toBe('');
  auth = null;
  await field.waitFor({ state: 'detached' });
  expect(await notice(page)).not.toContain('Vuelve a iniciarla');
  auth = attemptAtClaude;
  await field.waitFor();
  [auth, epoch] = [null, 'two'];
  await expect.poll(() => notice(page)).toContain('Vuelve a iniciarla');
});

test('a copied text is here at once, unless it is older than the tab or the browser wants a press', async () => {
  const { desk } = setUp();
  desk.offer({ kind: 'clipboard', text: 'old' });
  const { page } = await openMirrored(browser, MARKUP, desk);
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  const copied = () => page.evaluate(() => navigator.clipboard.readText());
  const tools = page.locator('#web-tools');
  await page.evaluate(() => navigator.clipboard.writeText('mine'));
  await page.waitForTimeout(300);
  expect([await copied(), await tools.isVisible()]).toEqual(['mine', false]);

  desk.offer({ kind: 'clipboard', text: 'ñandú' });
  await expect.poll(copied).toBe('ñandú');
  await expect.poll(() => desk.state().links).toEqual([]);

  await page.evaluate(() => {
    const { clipboard } = navigator;
    const write = clipboard.writeText.bind(clipboard);
    clipboard.writeText = (text) =>
      document.querySelector('dialog[open]') ? write(text) : Promise.reject(new Error('no press'));
  });
  desk.offer({ kind: 'clipboard', text: 'later' });
  await tools.getByRole('button', { name: 'Copiar al portapapeles' }).click();
  await expect.poll(copied).toBe('later');
  await tools.waitFor({ state: 'hidden' });
  await expect.poll(() => desk.state().links).toEqual([]);
});

test('what waits for a press outlasts one question that takes the place of another', async () => {
  const { desk, question } = setUp();
  const { page } = await openMirrored(browser, MARKUP, desk);
  await page.evaluate(() => {
    navigator.clipboard.writeText = () => Promise.reject(new Error('no press'));
  });
  void desk.pickFolder(question);
  await overlay(page).waitFor();
  desk.offer({ kind: 'clipboard', text: 'later' });
  await expect.poll(() => notice(page)).toContain('confirmes');
  desk.dismiss();
  void desk.pickFolder({ ...question, title: 'Otra' });
  await page.getByRole('dialog', { name: 'Otra' }).getByRole('button', { name: 'Cancelar' }).click();
  await page.locator('#web-tools').getByRole('button', { name: 'Copiar al portapapeles' }).waitFor();
});

test('a page and a folder that the application opens show here, each once', async () => {
  const { desk, root } = setUp();
  const { page } = await openMirrored(browser, MARKUP, desk);
  const opened = page.waitForEvent('popup');
  desk.offer({ kind: 'link', url: `${page.url()}another` });
  const tab = await opened;
  await expect.poll(() => tab.url()).toContain('another');
  expect(await tab.evaluate(() => window.opener)).toBeNull();
  desk.offerPath(join(root, 'uno'));
  const files = page.getByRole('dialog', { name: 'Archivos del servidor' });
  await expect.poll(() => files.locator('.web-folder-path').textContent()).toBe(join(root, 'uno'));
  expect(await files.getByRole('button', { name: 'Seleccionar' }).count()).toBe(0);
  await files.getByRole('button', { name: 'Cancelar' }).click();
  await expect.poll(() => desk.state()).toMatchObject({ native: null, links: [] });
  expect(page.context().pages()).toHaveLength(2);
});

test('the menu acts on what its user chooses, after the words that he has just typed', async () => {
  const { desk, shell } = setUp();
  const { page, worker } = await openMirrored(browser, MARKUP, desk);
  const click = vi.fn(() => worker.locator('#composer').inputValue());
  shell.menus.setApplicationMenu([{ label: 'Ventana', submenu: ['Uno', 'Dos'].map((label) => ({ label, click })) }]);
  await composer(page).click();
  await page.keyboard.type('an');
  await page.getByRole('button', { name: 'Herramientas' }).click();
  await page.keyboard.press('Escape');
  await page.keyboard.type('tes');
  await page.keyboard.press('F10');
  await page.getByLabel('Menú de aplicación').selectOption({ label: 'Ventana › Dos' });
  await expect.poll(() => click.mock.results.length).toBe(1);
  expect(await click.mock.results[0]?.value).toBe('antes');
  expect(await page.locator('#web-tools').isVisible()).toBe(false);
});

test('a choice in the menu that nobody answers is not lost without a word', async () => {
  const { desk, shell } = setUp();
  const { page } = await openMirrored(browser, MARKUP, desk);
  shell.menus.setApplicationMenu([{ label: 'Uno', click() {} }]);
  const asked = page.waitForRequest('**/native');
  await page.route('**/native', () => {});
  await page.keyboard.press('F10');
  await page.getByLabel('Menú de aplicación').selectOption({ label: 'Uno' });
  await asked;
  // It takes control.
  const other = await browser.newPage();
  await other.goto(page.url());
  await expect.poll(() => notice(page)).toContain('quedó sin confirmación');
  await other.close();
});
