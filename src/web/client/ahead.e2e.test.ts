// Words for a field that a key has opened, typed before this tab has shown it.
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openMirrored } from '../../../test/mirrored.ts';
import { startBrowser } from '../../../test/web.ts';

/** A key opens a small field, which goes when the focus leaves it. */
const MARKUP = `<!doctype html><body>
<div id="board" tabindex="0" style="height: 100px">tablero</div>
<script>
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape') document.getElementById('title')?.remove();
    if (event.key !== 'm' || !event.ctrlKey) return;
    const field = Object.assign(document.createElement('input'), { id: 'title', onblur: () => field.remove() });
    document.getElementById('board').append(field);
    field.focus();
  });
</script>`;

let browser: Browser;
beforeAll(async () => {
  browser = await startBrowser();
});
afterAll(() => browser.close());

test.each([
  ['in a word', 60],
  ['at its end', 0],
])('words for a field that a key has opened outlive a line that breaks %s', async (_, delay) => {
  const { page, worker, line } = await openMirrored(browser, MARKUP);
  await page.locator('#board').focus();
  line.delay = delay;
  await page.keyboard.press('Control+m');
  await page.keyboard.type('una pal');
  await page.waitForTimeout(150);
  line.isUp = false;
  await page.keyboard.type('abra');
  await page.waitForTimeout(1000);
  line.isUp = true;
  await page.keyboard.type(' nueva');
  await page.locator('#web-root[aria-busy="false"]').waitFor({ state: 'attached' });
  await expect.poll(() => worker.locator('#title').inputValue({ timeout: 1000 })).toBe('una palabra nueva');
  await expect.poll(() => page.locator('#title').inputValue({ timeout: 1000 })).toBe('una palabra nueva');
  await page.keyboard.press('Escape');
  await page.locator('#title').waitFor({ state: 'detached' });
});
