// Shortcuts through the real menu, whose own keys the page must be able to take.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { atDesk } from '../../test/at-desk.ts';

/** The count is polled: a key of the menu goes round through the main process. */
async function expectPanelsAfter(page: Page, keys: string[], count: number): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
  await expect.poll(() => page.locator('.panel').count()).toBe(count);
}

test('recorded keys work and the old ones do not, also after a restart', async () => {
  const { page, control, world, main, gone } = await atDesk({ Uno: ['a', 'b'] });
  await expectPanelsAfter(page, ['Control+t'], 3);
  await control.choose('Ajustes', 'Atajos');
  for (const [button, key] of [
    ['#scNew', 'Control+q'],
    ['#scClose', 'Control+Shift+N'],
    ['#scNew', 'Control+Shift+K'],
    ['#scClose', 'Alt+j'],
  ] as const) {
    await page.click(button);
    await page.keyboard.press(key);
  }
  expect(await page.locator('.sc-key').allTextContents()).toEqual(['Ctrl+Shift+K', 'Alt+J', 'Ctrl+D']);
  await expect.poll(() => main(({ context }) => context.frame.newPanelAccel)).toBe('Ctrl+Shift+K');
  await page.keyboard.press('Escape');

  async function tryKeys(page: Page): Promise<void> {
    await expectPanelsAfter(page, ['Control+t', 'Control+Shift+K'], 4);
    await expectPanelsAfter(page, ['Control+w'], 4);
    await expectPanelsAfter(page, ['Alt+j'], 3);
  }
  await tryKeys(page);
  await main(({ context }) => void setImmediate(() => context.shell.lifecycle.quit()));
  await gone;
  const again = await startApp({ world });
  await expectPanelsAfter(again.page, [], 3);
  await tryKeys(again.page);
});

test('any kind of key opens one panel, and the menu item stays', async () => {
  const { page, control } = await atDesk({ Uno: ['a'] });
  const keys = ['Alt+Slash', 'F5', 'Control+Space', 'Control+Semicolon', 'Alt+NumpadAdd', 'Control+Shift+Q'];
  for (const [index, key] of keys.entries()) {
    await control.choose('Ajustes', 'Atajos');
    await page.click('#scNew');
    await expectPanelsAfter(page, [key, 'Escape', key], index + 2);
  }
  await control.choose('Ventana', 'Abrir nuevo panel de chat');
  await expectPanelsAfter(page, [], keys.length + 2);
});
