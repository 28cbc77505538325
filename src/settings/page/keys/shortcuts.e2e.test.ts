import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import type { Shortcuts } from '../../shortcuts.ts';

const openPage = chatPages();

async function open(shortcuts: Partial<Shortcuts> = {}) {
  const opened = await openPage({ panels: 2, stored: { shortcuts: JSON.stringify(shortcuts) } });
  const { page, api } = opened;
  return {
    ...opened,
    async startRecording(button: string) {
      await api.emit('onOpenSettings', 'shortcuts');
      await page.click(button);
    },
    async hold(key: string) {
      for (let count = 0; count < 3; count++) await page.keyboard.down(key);
      await page.keyboard.up(key);
    },
    shown: () => page.locator('.sc-key').allTextContents(),
    panels: () => page.locator('.panel').count(),
  };
}

test('a recording waits for a real key, then shows it, stores it and tells the menu', async () => {
  const { page, api, startRecording, shown } = await open({ close: { alt: true, code: 'KeyJ' } });
  await startRecording('#scClose');
  await page.click('#scNew');
  await page.keyboard.press('Shift');
  for (const press of [{ key: 'ñ' }, { key: '@', code: 'Digit2', modifierAltGraph: true }]) {
    await page.dispatchEvent('#scNew', 'keydown', press);
  }
  expect(await shown()).toEqual(['…', 'Alt+J', 'Ctrl+D']);

  await page.keyboard.press('Meta+Shift+K');
  expect(await shown()).toEqual(['Ctrl+Shift+K', 'Alt+J', 'Ctrl+D']);
  expect(await api.calls('setNewPanelAccel')).toEqual([['Cmd+Shift+K']]);
  const stored = await page.evaluate(() => JSON.parse(localStorage.shortcuts));
  expect(stored.newPanel).toEqual({ meta: true, ctrl: false, alt: false, shift: true, code: 'KeyK' });
});

test('a key that is needed elsewhere is refused with the reason, and the recording goes on', async () => {
  const { page, api, hold, shown, toast } = await open();
  await api.emit('onOpenSettings', 'shortcuts');
  await page.focus('#scDictate');
  await hold('Enter');
  for (const [key, reason] of [
    ['Enter', '«Return» hace falta para escribir'],
    ['x', '«X» hace falta para escribir'],
    ['Control+f', '«Ctrl+F» ya es el atajo de «Buscar»'],
    ['Control+w', '«Ctrl+W» ya es el atajo de «Cerrar chat»'],
  ] as const) {
    await page.keyboard.press(key);
    expect([await toast(), (await shown())[2]]).toEqual([`${reason}. Prueba con otra combinación.`, '…']);
  }
  await hold('F8');
  expect([await shown(), await page.isVisible('#settings')]).toEqual([['Ctrl+T', 'Ctrl+W', 'F8'], true]);
});

test('a letter that an earlier version took is a letter again, and that is told once', async () => {
  const { page, toast, panels } = await open({ close: { code: 'KeyX' } });
  expect(await toast()).toBe('«X» hace falta para escribir: el de «Cerrar chat» vuelve a ser Ctrl+W.');
  await page.keyboard.type('xx');
  expect([await panels(), await page.inputValue('textarea:focus')]).toEqual([2, 'xx']);
  expect(await page.evaluate(() => JSON.parse(localStorage.shortcuts).close.code)).toBe('KeyW');
});

test.each<[string, (page: Page) => Promise<unknown>]>([
  ['Escape', (page) => page.keyboard.press('Escape')],
  ['Tab', (page) => page.keyboard.press('Tab')],
  ['the cross', (page) => page.click('#setClose')],
  ['a click beside the window', (page) => page.mouse.click(5, 300)],
  ['another tab', (page) => page.click('#setTitle')],
  ['another application', (page) => page.$eval('#scClose', (button) => button.blur())],
])('a recording ends with %s, and the next letter is only a letter', async (_, leave) => {
  const { page, startRecording, shown, panels } = await open();
  await startRecording('#scClose');
  expect((await shown())[1]).toBe('…');
  await leave(page);
  await page.keyboard.press('x');
  expect(await shown()).toEqual(['Ctrl+T', 'Ctrl+W', 'Ctrl+D']);
  if (await page.isVisible('#settings')) await page.click('#setClose');
  await page.keyboard.press('x');
  expect([await panels(), await page.inputValue('textarea:focus')]).toEqual([2, expect.stringMatching(/^xx?$/)]);
});

test('a shortcut that cannot be stored says so', async () => {
  const { page, startRecording } = await open();
  await startRecording('#scClose');
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new Error('full');
    };
  });
  await page.keyboard.press('Alt+j');
  expect(await page.textContent('#toast')).toContain('No se pudo guardar el atajo');
});

test('Ctrl+Enter, once chosen, opens a panel and sends nothing', async () => {
  const { page, api, panels } = await open({ newPanel: { ctrl: true, code: 'Enter' } });
  const draft = page.locator('#panels textarea').nth(1);
  await page.keyboard.type('hola');
  await page.keyboard.press('Control+Enter');
  expect([await panels(), await draft.inputValue(), await api.calls('requestTurn')]).toEqual([3, 'hola', []]);
});

test('the dictation key starts one dictation however long it is held', async () => {
  const { page, api, hold } = await open();
  await page.keyboard.down('Control');
  await hold('d');
  expect([await api.calls('dictateStart'), await api.calls('dictateStop')]).toEqual([[[]], []]);
});
