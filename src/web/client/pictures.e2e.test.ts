import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMirrored } from '../../../test/mirrored.ts';
import { sharedBrowser } from '../../../test/web.ts';

const MARKUP = `<!doctype html><body>
<div id="kbEdContent" contenteditable="true">uno<img width="40" height="40">dos</div>`;

const browser = await sharedBrowser();

const picture = (page: Page) => page.locator('#kbEdContent img');

const contentOf = (side: Page) =>
  side.locator('#kbEdContent').evaluate((text) => text.innerHTML.replace(/<img[^>]*>/g, '[]'));

/** `outcome` is asked before the clipboard has the picture. */
const useClipboard = (page: Page) =>
  page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 4, height: 3 });
    const drawn = await new Promise<Blob | null>((done) => canvas.toBlob(done));
    const image = document.querySelector('#kbEdContent img') as HTMLImageElement;
    image.src = URL.createObjectURL(drawn as Blob);
    const copied: string[] = [];
    const outcome = async () => {};
    const clipboard = {
      async write([item]: [ClipboardItem]) {
        const { type, size } = await item.getType('image/png');
        await Reflect.get(window, 'outcome')();
        copied.push(size > 0 ? type : '');
      },
    };
    Object.defineProperty(navigator, 'clipboard', { value: clipboard });
    Object.assign(window, { copied, outcome });
  });

test.each([
  ['deleted', ['Delete']],
  ['cut', ['Control+x']],
  ['cut with all around it', ['Control+a', 'Control+x']],
])('a picture that was %s comes back when somebody else has changed its text by then', async (_, keys) => {
  const { page, worker, line } = await openMirrored(browser, MARKUP);
  await useClipboard(page);
  await picture(page).click();
  line.delay = 400;
  for (const key of keys) await page.keyboard.press(key);
  await expect.poll(() => picture(page).count()).toBe(0);
  await worker.evaluate(() => document.querySelector('#kbEdContent')?.append(' tres'));
  await expect.poll(() => Promise.all([page, worker].map(contentOf))).toEqual(['uno[]dos tres', 'uno[]dos tres']);
  expect(await page.locator('#web-notice').innerText()).toMatch(/Borradores recuperados|La vista ha cambiado/);
});

test('a picture that is dragged within its text is moved by the browser, not sent once more', async () => {
  const { page } = await openMirrored(browser, MARKUP);
  const isLeft = await page.evaluate(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['x'], 'pic.gif', { type: 'image/gif' }));
    const init = { bubbles: true, cancelable: true, dataTransfer };
    const dragged = document.querySelector('#kbEdContent img');
    return ['dragstart', 'dragover', 'drop'].map((type) => dragged?.dispatchEvent(new DragEvent(type, init)));
  });
  expect(isLeft).toEqual([true, true, true]);
  expect([await picture(page).count(), await page.locator('#web-uploads').isVisible()]).toEqual([1, false]);
});

test('a text that is too long for the server gives way to what stands there, and its words are kept', async () => {
  const { page } = await openMirrored(browser, MARKUP);
  await page.route('**/command', (route) =>
    (route.request().postData() ?? '').length > 1_100_000 ? route.fulfill({ status: 413, json: {} }) : route.continue(),
  );
  await picture(page).click();
  await page.locator('#kbEdContent').evaluate((text) => {
    text.replaceChildren('largo '.repeat(200_000));
    text.dispatchEvent(new InputEvent('input', { bubbles: true }));
  });
  await expect.poll(() => contentOf(page)).toBe('uno[]dos');
  expect(await page.locator('#web-tools textarea').inputValue()).toMatch(/^largo largo/);
});

test('a selected picture is copied as one, and cut only once it is copied, under the same control', async () => {
  const { page, worker } = await openMirrored(browser, MARKUP);
  await useClipboard(page);
  const left = () => Promise.all([page, worker].map((side) => picture(side).count()));
  const notice = () => page.locator('#web-notice').innerText();
  await picture(page).click();
  await page.keyboard.press('Control+c');
  await expect.poll(notice).toBe('Imagen copiada');
  await page.evaluate('outcome = async () => { throw new Error("refused"); }');
  await page.keyboard.press('Control+x');
  await expect.poll(notice).toContain('se conserva en la tarjeta');

  await page.evaluate('outcome = () => new Promise((done) => { window.goOn = done; })');
  await page.keyboard.press('Control+x');
  await page.locator('#web-tools-open').click();
  await page.getByRole('button', { name: 'Detener todo' }).click();
  await page.getByRole('button', { name: 'Cerrar' }).click();
  await picture(page).click();
  await page.locator('#web-root[aria-busy="false"]').waitFor({ state: 'attached' });
  await page.evaluate('goOn()');
  await expect.poll(() => page.evaluate('copied')).toEqual(['image/png', 'image/png']);
  await page.waitForTimeout(300);
  expect(await left()).toEqual([1, 1]);

  await page.evaluate('outcome = async () => {}');
  await page.keyboard.press('Control+x');
  await expect.poll(left).toEqual([0, 0]);
});

test('keys act where the caret is, not on a picture that was clicked before, and a sign by AltGr replaces none', async () => {
  const { page } = await openMirrored(browser, MARKUP);
  await picture(page).click();
  await page.keyboard.press('Control+End');
  await page.keyboard.press('Backspace');
  expect(await contentOf(page)).toBe('uno[]do');
  await picture(page).click();
  // As Windows tells it.
  await page.locator('#kbEdContent').dispatchEvent('keydown', { key: '@', ctrlKey: true, altKey: true });
  await page.keyboard.insertText('@');
  expect(await contentOf(page)).toBe('uno[]@do');
  await picture(page).click();
  // The word of an input method begins with such a key.
  await page.locator('#kbEdContent').dispatchEvent('keydown', { key: 'Process', keyCode: 229 });
  const keys = await page.context().newCDPSession(page);
  await keys.send('Input.imeSetComposition', { text: 'と', selectionStart: 1, selectionEnd: 1 });
  await keys.send('Input.insertText', { text: 'と' });
  expect(await contentOf(page)).toBe('uno[]と@do');
  await picture(page).click();
  await page.keyboard.press('Shift+Delete');
  expect(await contentOf(page)).toBe('unoと@do');
});

test.each([
  ['a cut', false, 'unodos'],
  ['a cut whose card is closed by then', true, 'uno[]dos'],
])('%s leaves whoever writes elsewhere in his field, here and at the server', async (_, isClosed, text) => {
  const { page, worker } = await openMirrored(browser, `${MARKUP}<input id="search">`);
  await useClipboard(page);
  await page.evaluate('outcome = () => new Promise((done) => { window.goOn = done; })');
  await picture(page).click();
  await page.keyboard.press('Control+x');
  await page.waitForFunction('window.goOn');
  await page.click('#search');
  await page.keyboard.type('ab');
  await expect.poll(() => worker.inputValue('#search')).toBe('ab');
  await worker.evaluate((isClosed) => {
    const visited: string[] = [];
    document.addEventListener('focusin', ({ target }) => visited.push((target as Element).id));
    Object.assign(window, { visited });
    if (isClosed) document.querySelector('#kbEdContent')?.setAttribute('style', 'display: none');
  }, isClosed);
  await expect.poll(() => page.locator('#kbEdContent').isVisible()).toBe(!isClosed);
  await page.evaluate('goOn()');
  await expect.poll(() => page.locator('#web-notice').innerText()).toBe('Imagen copiada');
  await page.keyboard.type('c');
  await expect.poll(() => worker.inputValue('#search')).toBe('abc');
  await expect.poll(() => Promise.all([page, worker].map(contentOf))).toEqual([text, text]);
  expect(await worker.evaluate('visited')).toEqual([]);
});

test('who writes on while a picture is being cut keeps his caret, and the picture when the line breaks', async () => {
  const { page, worker } = await openMirrored(browser, MARKUP);
  const both = () => Promise.all([page, worker].map(contentOf));
  await useClipboard(page);
  await page.evaluate('outcome = () => new Promise((done) => { window.goOn = done; })');
  async function cutAndWrite(): Promise<void> {
    await picture(page).click();
    await page.keyboard.press('Control+x');
    await page.keyboard.type('1');
    await page.waitForFunction('window.goOn');
  }
  await cutAndWrite();
  await expect.poll(both).toEqual(['uno[]1dos', 'uno[]1dos']);
  await page.route(/command|receipt/, (route) => route.abort());
  await page.evaluate('goOn()');
  await expect.poll(() => page.locator('#web-notice').innerText()).toContain('Error de conexión');
  expect(await contentOf(page)).toBe('uno[]1dos');
  await page.unroute(/command|receipt/);
  await page.locator('#web-root[aria-busy="false"]').waitFor({ state: 'attached' });

  await page.evaluate('goOn = undefined');
  await cutAndWrite();
  await page.evaluate('goOn()');
  await expect.poll(() => picture(page).count()).toBe(0);
  await page.keyboard.type('2');
  await expect.poll(both).toEqual(['uno121dos', 'uno121dos']);
});
