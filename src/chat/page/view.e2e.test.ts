/*
 * Opens the page on its own, shows the chat view and measures it in pixels. The tests share one
 * bench, which is started once and closed at the end, while each opens its own page.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageBench, startPageBench } from '../../../test/page.ts';
import type * as ui from '../../ui/page/index.ts';
import type * as chat from './index.ts';

let bench: PageBench<{ ui: typeof ui; chat: typeof chat }>;

beforeAll(async () => {
  bench = await startPageBench(['ui', 'chat']);
});
// The bench is still undefined when its start failed, and this runs all the same.
afterAll(() => bench?.close());

test('the chat view starts hidden, then gives the panels all the room under the two bars', async () => {
  const { page, inside } = await bench.open();
  expect(await page.isVisible('#chat')).toBe(false);
  await inside.evaluate(({ ui }) => {
    document.documentElement.style.setProperty('--shell-top', '28px');
    ui.show(ui.$('chat'));
  });
  expect(await page.locator('.topbar').boundingBox()).toEqual({ x: 0, y: 28, width: 1000, height: 44 });
  // The bars end at 28 + 44 = 72, where the panels begin; 72 + 628 = 700 is the bottom.
  expect(await page.locator('#panels').boundingBox()).toEqual({ x: 0, y: 72, width: 1000, height: 628 });
});
