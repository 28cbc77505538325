import { expect, test } from 'vitest';
import { recordPages, talk } from '../../../../test/chat-record.ts';
import { COMPACT_MARKER } from '../../index-entry.ts';

const open = recordPages();

const numbered = (count: number) => talk(...Array.from({ length: count }, (_, at) => `m${at}`));

const hidden = (count: number) => numbered(count).map((message) => ({ ...message, _hidden: true }));

test('a long chat draws its end, and earlier messages come above it without moving the view', async () => {
  const { page, load } = await open();
  const history = numbered(500);
  await load(0, 'a', [...history.slice(0, 470), ...hidden(60), ...history.slice(470)]);
  const texts = async () => (await page.locator('.msg').allTextContents()).map((text) => text.trim());
  expect(await texts()).toEqual(history.slice(470).map(({ content }) => content));

  const moved = await page.locator('.messages').evaluate(async (list) => {
    const first = list.firstElementChild as Element;
    list.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }));
    list.scrollTop = 20;
    const before = first.getBoundingClientRect().top;
    for (let frame = 0; frame < 4 || first === list.firstElementChild; frame++)
      await new Promise(requestAnimationFrame);
    return Math.abs(first.getBoundingClientRect().top - before);
  });
  expect(moved).toBeLessThanOrEqual(1);
  expect(await texts()).toEqual(history.slice(440).map(({ content }) => content));
});

test('huge messages are drawn one at a time', async () => {
  const { page, load } = await open();
  await load(0, 'a', talk(...['a', 'b', 'c'].map((letter) => `${letter} `.repeat(35_000))));
  expect((await page.locator('.msg').allTextContents()).map((text) => text[0])).toEqual(['c']);
  await page.locator('.messages').press('Home');
  await expect.poll(() => page.locator('.msg').count()).toBeGreaterThan(1);
});

test('an end that does not fill the panel is topped up, also when the panel grows', async () => {
  const { page, load } = await open();
  await load(0, 'a', [...numbered(300), ...hidden(90)]);
  const place = () =>
    page.locator('.messages').evaluate(({ scrollTop, scrollHeight, clientHeight }) => ({
      scrollable: scrollTop > 0,
      atEnd: scrollHeight - scrollTop - clientHeight < 2,
    }));
  await expect.poll(place).toEqual({ scrollable: true, atEnd: true });
  expect(await page.locator('.msg').count()).toBe(30);
  await page.setViewportSize({ width: 1000, height: 3000 });
  await expect.poll(() => page.locator('.msg').count()).toBeGreaterThan(30);
  await expect.poll(place).toEqual({ scrollable: true, atEnd: true });
});

test('a stored message shows its lines with the time last, and one of any shape stops nothing', async () => {
  const { page, load, stored } = await open();
  const odd = { toString: 1 };
  await load(0, 'a', [
    { role: odd, content: odd, text: 4, ts: 'x', attachments: 3, tokens: odd, worked: [], appActions: 'a', appRk: odd },
    { role: 'assistant', content: COMPACT_MARKER },
    { role: 'assistant', content: COMPACT_MARKER, worked: '1s' },
    { role: 'assistant', content: 'retirada', _reviewStatus: true },
    { role: 'user', content: 'suyo', _shared: true },
    {
      role: 'assistant',
      content: 'r',
      ts: 5,
      runTask: 'Sigue',
      tokens: 818,
      worked: '5m',
      appSummary: 'Hecho',
      appRk: 'a|1',
    },
  ]);
  const classesOf = (selector: string) => page.locator(selector).evaluateAll((all) => all.map((el) => el.className));
  expect(await classesOf('.messages > *')).toEqual([
    'msg assistant',
    'compact-note',
    'msg user from-peer',
    'msg assistant',
  ]);
  expect(await classesOf('.msg:last-child > *')).toEqual(['md', 'run-task-line', 'meta', 'app-action', 'msg-ts']);
  expect(await page.locator('.meta').allTextContents()).toEqual(['5m | 818 tokens']);
  await expect.poll(() => stored('convLastRk')).toEqual({ a: 'a|1' });
});
