// Photos in a card, from a browser down to the disk.
import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { answered } from '../../test/at-desk.ts';
import { boardOf, cardOf, putBoard, storedBoard } from '../../test/board-file.ts';
import { setDesk } from '../../test/desk.ts';
import { recover, startWeb } from '../../test/web.ts';
import { createWorld, type World } from '../../test/world.ts';

const TEXT = '#kbEdContent';

/** Pastes a photo as large as those of a phone: what comes behind a picture's end is not drawn. */
const pastePhoto = (page: Page, name: string) =>
  page.evaluate(async (name) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 30 });
    const drawn = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg'));
    const clipboardData = new DataTransfer();
    const pieces = [drawn ?? '', new Uint8Array(9_000_000)];
    clipboardData.items.add(new File(pieces, name, { type: 'image/jpeg' }));
    const event = new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData });
    document.activeElement?.dispatchEvent(event);
  }, name);

/** The words and pictures of the card on disk. A picture without its file is none. */
const stored = (world: World) =>
  storedBoard(world)
    .value.boards[0]?.cards.k1?.content?.replace(/<img src="([^"]*)">/g, (_, address) =>
      existsSync(fileURLToPath(address)) ? `[${address.split('-').at(-1)}]` : '[]',
    )
    .replaceAll('&nbsp;', ' ')
    .replace(/<br>$/, '');

const widths = (page: Page) =>
  page.locator(`${TEXT} img`).evaluateAll((images) => images.map((image) => (image as HTMLImageElement).naturalWidth));

test('a photo that is cut, pasted, deleted and brought back is on disk as on screen, and a crash costs only the one on its way', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  putBoard(world, boardOf({ waiting: [cardOf('k1', { content: 'uno' })] }));
  const web = await startWeb({ world });
  const page = await web.open();
  await page.click('#tbKanban');
  await page.locator('#kbBoard .kb-card-title').dblclick();
  await page.locator(TEXT).click();
  await page.keyboard.press('Control+End');
  await pastePhoto(page, 'mar.jpg');
  await page.keyboard.type(' dos');
  const holds = (content: string) => expect.poll(() => stored(world), { timeout: 30_000 }).toBe(content);
  await holds('uno[mar.jpg] dos');
  for (const key of ['Control+a', 'Control+x']) await page.keyboard.press(key);
  await holds('');
  await page.keyboard.press('Control+v');
  await holds('uno[mar.jpg] dos');
  await page.locator(`${TEXT} img`).click();
  await page.keyboard.press('Delete');
  await holds('uno dos');
  await page.keyboard.press('Control+z');
  await holds('uno[mar.jpg] dos');

  web.line.delay = 300;
  await pastePhoto(page, 'sol.jpg');
  await expect.poll(() => page.locator('#web-uploads').innerText()).toMatch(/sol\.jpg\s+· [1-9]/);
  await web.server.kill();
  web.line.delay = 0;
  await web.restart();
  await expect.poll(() => page.locator('#web-notice').innerText(), { timeout: 90_000 }).toContain('sol.jpg: ');
  await recover(web, page);
  expect(await page.locator('#web-uploads').isVisible()).toBe(false);
  await page.click('#tbKanban');
  await page.locator('#kbBoard .kb-card-title').dblclick();
  await expect.poll(() => widths(page)).toEqual([40]);
  await holds('uno[mar.jpg] dos');
}, 240_000);
