import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import type { Workspace } from '../../records.ts';

const open = chatPages();

const HOSTILE = '<img src=x onerror=alert(1)>';

const SPACES: Workspace[] = [
  { id: 'w1', name: 'Tienda', panels: [] },
  { id: 'w2', name: 'Taller', panels: [], dashHidden: true },
  { id: '__proto__', name: HOSTILE, panels: [], shared: true, shareId: 's', sharedWith: ['a@x.es', '"b"'] },
];

async function openMenu(stored?: Record<string, string>) {
  const { page, inside } = await open({ spaces: SPACES, stored });
  await inside.evaluate(({ workspaces }) => workspaces.renderWsChips());
  await page.click('#wsMenuBtn');
  return { page, inside, names: () => page.locator('.ws-name:visible').allTextContents() };
}

test('shared workspaces come first until the user has ordered the list', async () => {
  const { page, names } = await openMenu();
  expect(await names()).toEqual([HOSTILE, 'Tienda', 'Taller']);
  expect(await page.getAttribute('#wsMenu .h-share', 'title')).toBe('Espacio de trabajo compartido con a@x.es, "b"');
  expect(await (await openMenu({ wsUserOrder: '1' })).names()).toEqual(['Tienda', 'Taller', HOSTILE]);
});

test('Enter opens the first match and shows it in the overview again', async () => {
  const { page, names } = await openMenu();
  await page.keyboard.type(' TAL');
  expect(await names()).toEqual(['Taller']);
  await page.keyboard.press('Enter');
  expect(await page.locator('textarea:focus').inputValue()).toBe('');
  const stored = await page.evaluate(() => ({ ...localStorage }));
  expect(stored).toMatchObject({ activeWorkspace: 'w2', workspaces: expect.not.stringContaining('dashHidden') });
  await page.click('#wsMenuBtn');
  expect([(await names()).length, await page.textContent('#wsMenu .active')]).toEqual([3, 'Taller']);
});

test('Escape clears the search, then closes; so does a click outside', async () => {
  const { page, names } = await openMenu();
  await page.keyboard.type('nada');
  expect(await page.isVisible('.ws-none')).toBe(true);
  await page.keyboard.press('Escape');
  expect(await names()).toHaveLength(3);
  await page.keyboard.press('Escape');
  expect([await page.isVisible('#wsMenu'), await page.locator('textarea:focus').count()]).toEqual([false, 1]);
  await page.press('#wsMenuBtn', 'Enter');
  await page.keyboard.press('Escape');
  expect([await page.isVisible('#wsMenu'), await page.locator('textarea:focus').count()]).toEqual([false, 1]);
  await page.press('#wsMenuBtn', 'Enter');
  expect(await page.isVisible('#wsMenu')).toBe(true);
  await page.click('.brandlabel');
  expect(await page.isVisible('#wsMenu')).toBe(false);
});

test('the arrows keep their place when the list is drawn again', async () => {
  const { page, inside } = await openMenu();
  for (const _ of [1, 2]) await page.keyboard.press('ArrowDown');
  await inside.evaluate(({ workspaces }) => workspaces.buildWsInBackground('w2'));
  expect(await page.textContent('.ws-chip:focus')).toBe('Tienda');
  await page.keyboard.press('Enter');
  expect([await page.isVisible('#wsMenu'), await page.locator('textarea:focus').count()]).toEqual([false, 1]);
});
