/*
 * Opens the menu in a browser page and reads back where it stands, what has the focus and what was
 * chosen. Most tests begin with `open`, which leaves the focus in a field, so that they can tell
 * whether it returns there. The test of the marking sets up its own page, as it needs an element
 * for the menu to act on.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../test/page.ts';
import type * as ui from './index.ts';
import type { MenuOptions } from './menu.ts';

let bench: PageBench<{ ui: typeof ui }>;

beforeAll(async () => {
  bench = await startPageBench(['ui']);
});
// After a failed start there is no bench, and closing it must not add a second error.
afterAll(() => bench?.close());

/** A menu that was asked for beyond the window's corner, while the user typed in the field `draft`. */
async function open(options: Omit<MenuOptions, 'about'> = {}) {
  const { page, inside } = await bench.open();
  // The log stays in the page and comes back as a handle, so that a later `log()` also reads what
  // keys and clicks have added since.
  const log = await inside.evaluateHandle(({ ui, context }, options) => {
    const log: string[] = [];
    ui.start(context);
    document.body.append(ui.create('input', { id: 'draft' }));
    ui.$('draft').focus();
    // An entry from here means that a key got past the menu to the page.
    document.addEventListener('keydown', ({ key }) => log.push(`page heard ${key}`));
    const items: ui.MenuItem[] = [
      { id: 'more', label: 'Más', fn: ({ x, y }) => ui.kbCtxMenu(x, y, [{ label: 'Dentro', fn() {} }]) },
      { id: 'off', label: 'Apagado', disabled: true, fn: () => log.push('off') },
      { sep: true },
      { id: 'last', label: '<b>Último</b>', fn: () => log.push('last') },
    ];
    ui.kbCtxMenu(5000, 5000, items, options);
    return log;
  }, options);
  const focused = () => page.evaluate(() => document.activeElement?.id);
  return { page, focused, menu: page.locator('#kbCtxMenu'), log: () => log.jsonValue() };
}

test('it stays in the window, keeps its keys, skips what is disabled and hands the focus back', async () => {
  const { page, menu, focused, log } = await open();
  const { x = 0, y = 0, width = 0, height = 0 } = (await menu.boundingBox()) ?? {};
  // Asked for at 5000 each way, the menu's right and bottom edges are pulled back to 992 and 692.
  expect([Math.round(x + width), Math.round(y + height)]).toEqual([992, 692]);
  const stops = [];
  // The second step passes over `off` and the separator, Tab wraps from `last` to `more`, ArrowUp
  // wraps back, and Enter chooses.
  for (const key of ['ArrowDown', 'ArrowDown', 'Tab', 'ArrowUp', 'Enter']) {
    await page.keyboard.press(key);
    stops.push(await focused());
  }
  expect(stops).toEqual(['more', 'last', 'more', 'last', 'draft']);
  // One entry: `last` ran once, and none of the five keys reached the page's listener.
  expect(await log()).toEqual(['last']);
  expect(await menu.count()).toBe(0);
});

test.each(['pointer', 'keyboard'])('an item chosen by %s opens the next menu where it stood', async (way) => {
  const { page, menu, focused } = await open();
  if (way === 'pointer') await page.click('#more');
  else await page.press('#more', 'Enter');
  expect(await menu.textContent()).toBe('Dentro');
  expect((await menu.boundingBox())?.y).toBeGreaterThan(500);
  await page.keyboard.press('Escape');
  expect(await focused()).toBe('draft');
});

test('what a menu acts on is marked while it, or one that follows it, is open', async () => {
  const { page, inside } = await bench.open();
  await inside.evaluate(({ ui, context }) => {
    ui.start(context);
    const about = ui.create('div', { id: 'about' });
    document.body.append(about);
    // This second menu names no `about` of its own, yet the mark must outlast the change from one
    // to the other.
    const next: ui.MenuItem = { label: 'Dentro', fn: () => ui.kbCtxMenu(9, 9, [{ label: 'Otro', fn() {} }]) };
    ui.kbCtxMenu(9, 9, [next], { about });
  });
  const isMarked = () => page.locator('#about.has-menu').count();
  expect(await isMarked()).toBe(1);
  await page.click('text=Dentro');
  expect([await page.textContent('#kbCtxMenu'), await isMarked()]).toEqual(['Otro', 1]);
  await page.keyboard.press('Escape');
  expect(await isMarked()).toBe(0);
  // Opened from no other menu, so it must not take over the earlier mark.
  await inside.evaluate(({ ui }) => void ui.kbCtxMenu(9, 9, [{ label: 'De nada', fn() {} }]));
  expect(await isMarked()).toBe(0);
});

test.each(['click', 'wheel', 'Escape without the focus'])('%s closes it and chooses nothing', async (way) => {
  const { page, menu, log } = await open();
  if (way === 'click') await page.mouse.click(300, 300);
  else if (way === 'wheel') await page.mouse.wheel(0, 50);
  else await page.press('#draft', 'Escape');
  // Playwright's `wheel` does not wait for the scroll to be handled, so the count is polled.
  await expect.poll(() => menu.count()).toBe(0);
  expect(await log()).not.toContain('last');
});

test('with a search box, only what matches shows', async () => {
  const { page, menu } = await open({ filter: true, searchOnly: true });
  const shown = () => menu.locator('button:visible').allTextContents();
  expect(await shown()).toEqual([]);
  // The blank in front and the capitals must not keep it from matching.
  await page.keyboard.type(' ÚLT');
  expect(await shown()).toEqual(['<b>Último</b>']);
  // While an input method composes, Escape belongs to it and the menu stays.
  await menu.locator('input').dispatchEvent('keydown', { key: 'Escape', isComposing: true });
  expect(await menu.count()).toBe(1);
});
