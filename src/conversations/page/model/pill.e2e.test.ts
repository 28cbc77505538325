/*
 * Drives the model pill in a real browser page and checks where it stands relative to the
 * composer's text. Each test opens a page without panels, makes one through `openPanel`, and reads
 * the geometry through `measure`. Placement waits for an animation frame, so the tests poll until
 * the pill has settled. What they compare are rendered boxes and the text indent, not the pill's
 * classes.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';

const open = chatPages();

async function openPanel(model: string | null) {
  const opened = await open({ panels: 0 });
  const panel = await opened.inside.evaluateHandle(({ conversations }, model) => {
    const panel = conversations.createPanel();
    conversations.setPanelModel(panel, model);
    return panel;
  }, model);
  return { ...opened, panel };
}

const measure = (page: Page) =>
  page.locator('.composer-inner textarea').evaluate((input) => {
    const pill = (input.previousElementSibling as Element).getBoundingClientRect();
    const field = input.getBoundingClientRect();
    // An indent that was cleared parses to NaN and counts as 0.
    const indent = Number.parseFloat(input.style.textIndent) || 0;
    const place = pill.width === 0 ? 'none' : pill.bottom <= field.top ? 'docked' : 'floating';
    // A floating pill starts at the field's left edge and the indent is its width plus 10, so a
    // pill 120 wide gives 130 and a gap of 10.
    return { place, indent, gap: Math.round(field.left + indent - pill.right), room: field.width - indent };
  });

test('the pill floats before the text, docks while that scrolls, and leaves by keyboard', async () => {
  const { page } = await openPanel('gpt-5.5');
  await expect.poll(() => measure(page)).toMatchObject({ place: 'floating', gap: 10 });
  expect(await page.textContent('.model-pill')).toBe('Modelo: OpenAI GPT-5.5');

  await page.focus('.composer-inner textarea');
  await page.keyboard.insertText('línea\n'.repeat(20));
  await expect.poll(() => measure(page)).toMatchObject({ place: 'docked', indent: 0 });
  await page.keyboard.press('Control+Home');
  await page.locator('.composer-inner textarea').evaluate((input) => input.scrollTo(0, 0));
  await expect.poll(() => measure(page)).toMatchObject({ place: 'floating', gap: 10 });

  for (const key of ['Shift+F6', 'Enter', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  // No poll here: taking the model away hides the pill and clears the indent in the same call.
  expect(await measure(page)).toMatchObject({ place: 'none', indent: 0 });
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA');
});

test('a long and hostile name is text, and leaves room to type in a narrow panel', async () => {
  const { page, panel } = await openPanel(`<img src=x>${'largo-'.repeat(40)}`);
  await panel.evaluate(({ el }) => Object.assign(el.style, { width: '330px', maxWidth: '330px' }));
  await expect.poll(() => measure(page)).toMatchObject({ place: 'floating', gap: 10 });
  expect((await measure(page)).room).toBeGreaterThan(80);
  // The name goes in as a string, which becomes a text node, so its markup makes no element.
  expect(await page.locator('.model-pill img').count()).toBe(0);
});

test('a hidden panel gets an estimate, stops trying, and is placed exactly when it shows', async () => {
  const { inside, page, panel } = await openPanel(null);
  await inside.evaluate(({ conversations }, panel) => {
    panel.el.classList.add('hidden');
    conversations.setPanelModel(panel, 'o3');
  }, panel);
  // Ten tries are the limit, and no frame pending means that the last has run; from here only the
  // resize observer can place the pill.
  await page.waitForFunction((panel) => panel._pillIntentos === 10 && panel._pillReintento === undefined, panel);
  // The estimate is at least 90 for the pill plus the gap of 10.
  expect((await measure(page)).indent).toBeGreaterThanOrEqual(100);
  await panel.evaluate(({ el }) => el.classList.remove('hidden'));
  await expect.poll(() => measure(page)).toMatchObject({ place: 'floating', gap: 10 });
});
