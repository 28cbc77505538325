import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMirrored } from '../../../test/mirrored.ts';
import { sharedBrowser } from '../../../test/web.ts';

const MARKUP = `<!doctype html><body>
<div id="kbEdContent" contenteditable="true">uno<img width="40" height="40">dos</div>`;

const browser = await sharedBrowser();

const picture = (page: Page) => page.locator('#kbEdContent img');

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
  const shown = (side: Page) =>
    side.locator('#kbEdContent').evaluate((text) => text.innerHTML.replace(/<img[^>]*>/g, '[]'));
  await expect.poll(() => Promise.all([page, worker].map(shown))).toEqual(['uno[]dos tres', 'uno[]dos tres']);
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
  const shown = () => page.locator('#kbEdContent').evaluate((text) => text.innerHTML.replace(/<img[^>]*>/g, '[]'));
  await expect.poll(shown).toBe('uno[]dos');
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
