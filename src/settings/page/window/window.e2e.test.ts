import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import { FONT_LIST } from '../../look/fonts.ts';
import { DEF } from '../../look/values.ts';

const open = chatPages();

/** The window on its appearance tab, with the editor brought out of hiding. */
async function openEditor(stored: Record<string, string> = {}) {
  const opened = await open({ stored });
  const { page, api } = opened;
  await page.evaluate(() => document.getElementById('appearanceStyleControls')?.classList.remove('hidden'));
  const reopen = () => api.emit('onOpenSettings', 'appearance');
  await reopen();
  return {
    ...opened,
    reopen,
    stored: (key: string) => page.evaluate((key) => localStorage.getItem(key), key),
    values: (...ids: string[]) => Promise.all(ids.map((id) => page.inputValue(`#${id}`))),
    toast: () => page.textContent('#toast'),
  };
}

const focused = (page: Page) => page.evaluate(() => document.activeElement?.id || document.activeElement?.localName);

test('the window shows the tab that was asked for, never the editor, and gives the focus back', async () => {
  const { page, api } = await open();
  const isShown = (id: string) => page.locator(`#${id}`).evaluate((element) => element.checkVisibility());
  const shown = () => Promise.all(['panelAppearance', 'panelShortcuts', 'appearanceStyleControls'].map(isShown));
  await page.focus('#panels textarea');
  for (const [tab, appearance, shortcuts] of [
    ['appearance', true, false],
    [undefined, true, false],
    ['constructor', false, false],
    ['shortcuts', false, true],
  ]) {
    await api.emit('onOpenSettings', tab);
    expect(await shown()).toEqual([appearance, shortcuts, false]);
  }
  await page.click('#setClose');
  expect([await isShown('settings'), await focused(page)]).toEqual([false, 'textarea']);
});

test('the header moves the card, stays within reach, and the next opening centres it', async () => {
  const { page, reopen } = await openEditor();
  await page.evaluate(() => document.documentElement.style.setProperty('--shell-top', '30px'));
  const place = async () => (await page.locator('#setHead').boundingBox()) ?? { x: Number.NaN, y: Number.NaN };
  const centred = await place();
  const offset = async () => place().then(({ x, y }) => [Math.round(x - centred.x), Math.round(y - centred.y)]);
  const drag = async (across: number, down: number, button: 'left' | 'middle' = 'left') => {
    const { x, y } = await place();
    await page.mouse.move(x + 200, y + 20);
    await page.mouse.down({ button });
    await page.mouse.move(x + 200 + across, y + 20 + down, { steps: 2 });
    await page.mouse.up({ button });
    await page.mouse.move(500, 350);
    return offset();
  };
  expect(await drag(40, 10, 'middle')).toEqual([0, 0]);
  expect(await drag(40, 10)).toEqual([40, 10]);
  expect(await drag(5, 5)).toEqual([45, 15]);
  await page.press('#setClose', 'ArrowLeft');
  expect(await offset()).toEqual([25, 15]);
  expect(await drag(500, 500)).toEqual([440, 320]);
  expect((await drag(-900, -450))[0]).toBe(-440);
  expect(Math.round((await place()).y)).toBeOneOf([30, 31]);

  await page.setViewportSize({ width: 600, height: 400 });
  await expect.poll(async () => (await place()).y).toBeGreaterThanOrEqual(30);
  await page.setViewportSize({ width: 1000, height: 700 });
  await page.keyboard.press('Escape');
  await reopen();
  expect(await offset()).toEqual([0, 0]);
});

test.each<[string, (page: Page) => Promise<void>, string, boolean]>([
  ['the cross', (page) => page.click('#setClose'), '22', false],
  ['the backdrop', (page) => page.mouse.click(5, 300), '22', false],
  ['the save button', (page) => page.click('#saveAppearance'), '22', true],
  ['Escape', (page) => page.keyboard.press('Escape'), '20', false],
  ['the undo key', (page) => page.keyboard.press('Control+z'), '20', true],
])('a preview ends with %s, and the look stays fixed', async (_, end, size, staysOpen) => {
  const { page, reopen, stored, values } = await openEditor({ size: '20', accent: '#ff0000' });
  await page.fill('#sizeInput', '22');
  await reopen();
  expect(await stored('size')).toBe('20');
  await end(page);
  expect([await stored('size'), await values('sizeInput', 'accentHex')]).toEqual([size, [size, '#ff0000']]);
  expect(await page.isVisible('#settings')).toBe(staysOpen);
  const look = await page.evaluate(() => {
    const style = getComputedStyle(document.body);
    return [style.fontSize, style.getPropertyValue('--accent')];
  });
  expect(look).toEqual(['16px', '#f8d886']);
});

test('saves are undone and redone in order, and a new save ends the redo', async () => {
  const { page, reopen, stored, toast } = await openEditor({ apUndo: '[{"size":"11"}]' });
  const press = async (key: string) => {
    await page.keyboard.press(key);
    return stored('size');
  };
  await page.fill('#sizeInput', '20');
  await page.click('#saveAppearance');
  expect(await toast()).toBe('Apariencia guardada');
  await page.click('#setClose');
  expect([await press('Control+z'), await toast()]).toEqual(['15', 'Appearance reverted (⌘Z)']);
  expect([await press('Control+z'), await press('Control+z'), await toast()]).toEqual(['11', '11', 'Nothing to undo']);
  expect(await press('Control+Shift+z')).toBe('15');
  expect(JSON.parse((await stored('apRedo')) ?? '')).toEqual([{ ...DEF, size: '20' }]);

  await reopen();
  await page.fill('#sizeInput', '12');
  await page.click('#setClose');
  expect([await press('Control+Shift+z'), await toast()]).toEqual(['12', 'Nothing to redo']);
  expect(await press('Control+z')).toBe('15');
});

test('an emptied number is its default, and a colour box follows its swatch both ways', async () => {
  const { page, stored, values } = await openEditor({ leading: '2' });
  await page.fill('#leadingInput', '');
  await page.fill('#accentInput', '#112233');
  await page.fill('#textHex', 'AABBCC');
  await page.fill('#textHex', '#12');
  expect(await values('leadingInput', 'accentHex', 'textInput', 'textHex')).toEqual(['', '#112233', '#aabbcc', '#12']);
  await page.click('#saveAppearance');
  expect(await values('textHex')).toEqual(['#aabbcc']);
  const saved = await Promise.all(Object.keys(DEF).map(async (key) => [key, await stored(key)]));
  expect(Object.fromEntries(saved)).toEqual({ ...DEF, textColor: '#aabbcc', accent: '#112233' });
});

test.each(['__proto__', '<img src=x>'])('the preset %s is saved, previewed and deleted', async (name) => {
  const { page, stored, values } = await openEditor({ profiles: '{"roto":null}', size: '20', accent: '#ff0000' });
  const choices = () => page.locator('#profileSelect option').allTextContents();
  const shown = () => values('profileSelect', 'profileName', 'sizeInput', 'accentHex');
  for (const typed of ['  ', ` ${name} `]) {
    await page.fill('#profileName', typed);
    await page.click('#saveProfile');
  }
  expect(await choices()).toEqual(['—', 'roto', name]);
  expect(await shown()).toEqual([name, '', '20', '#ff0000']);
  await page.click('#resetDefault');
  expect(await shown()).toEqual(['', '', '15', DEF.accent]);
  for (const choice of ['roto', name]) await page.selectOption('#profileSelect', choice);
  expect([await shown(), await stored('accent')]).toEqual([[name, '', '20', DEF.accent], '#ff0000']);
  await page.click('#delProfile');
  expect([await choices(), await stored('profiles')]).toEqual([['—', 'roto'], '{"roto":null}']);
  await page.click('#setClose');
  expect(await stored('accent')).toBe(DEF.accent);
});

test('a storage that refuses is reported, and neither half a look nor the typed name is lost', async () => {
  const { page, stored, values, toast } = await openEditor({ size: '20' });
  await page.evaluate(() => {
    const { setItem } = Storage.prototype;
    Storage.prototype.setItem = function (key, value) {
      if (key === 'accent' || key === 'profiles') throw new Error('full');
      setItem.call(this, key, value);
    };
  });
  await page.fill('#sizeInput', '22');
  await page.click('#saveAppearance');
  expect(await toast()).toBe('No se pudo guardar la apariencia.');
  expect([await stored('size'), await stored('apUndo')]).toEqual(['20', null]);
  await page.fill('#profileName', 'Noche');
  await page.click('#saveProfile');
  expect([await toast(), await values('profileName')]).toEqual(['No se pudieron guardar los perfiles.', ['Noche']]);
});

test('the font list is searched and walked with the keys, and asks nothing outside', async () => {
  const { page, stored } = await openEditor({ uiFont: 'Roboto' });
  const requests: string[] = [];
  page.on('request', (request) => requests.push(request.url()));
  const entries = page.locator('#uiFontList > :visible');
  const after = async (key: string) => {
    await page.keyboard.press(key);
    return page.textContent('#uiFontList .highlighted');
  };
  await page.focus('#uiFontBtn');
  expect([await after('Enter'), await entries.allTextContents()]).toEqual(['Roboto', FONT_LIST]);
  await expect.poll(() => page.locator('#uiFontList [style]').count()).toBeGreaterThan(3);
  expect(await page.locator('#uiFontList [style]').count()).toBeLessThan(20);

  await page.keyboard.type('IRA ');
  expect(await entries.allTextContents()).toEqual(['Fira Code', 'Fira Mono', 'Fira Sans']);
  expect([await after('ArrowUp'), await after('ArrowDown')]).toEqual(['Fira Sans', 'Fira Code']);
  await page.keyboard.type('zz\n');
  expect(await page.isVisible('#uiFontNone')).toBe(true);
  await page.fill('#uiFontSearch', 'lato');
  await page.keyboard.press('Enter');
  expect([await page.textContent('#uiFontBtn'), await entries.count()]).toEqual(['Lato', 0]);

  await page.click('#uiFontBtn');
  await entries.first().click();
  await page.click('#setClose');
  expect([await stored('uiFont'), requests.filter((url) => !url.startsWith('file:'))]).toEqual(['', []]);
});

test.each<[string, (page: Page) => Promise<void>, string]>([
  ['Escape', (page) => page.keyboard.press('Escape'), 'uiFontBtn'],
  ['Tab', (page) => page.keyboard.press('Tab'), 'sizeInput'],
  ['its button', (page) => page.click('#uiFontBtn'), 'uiFontBtn'],
  ['a click beside it', (page) => page.click('#secAppFont'), 'setCard'],
])('%s closes the font list and not the window', async (_, close, focus) => {
  const { page } = await openEditor();
  await page.click('#uiFontBtn');
  await close(page);
  expect([await page.isVisible('#uiFontPop'), await focused(page)]).toEqual([false, focus]);
});
