/*
 * Checks what a reader sees while a chat grows, wraps anew or is reloaded around him. Two small
 * pages with scripts of their own, CHAT and TEXT, are opened by `openMirrored`. The tests scroll
 * and measure on `page` as the user does, act on the page's own script through `worker`, slow the
 * traffic with `line.delay`, and look in `inputs` for events that should not have been sent. Both
 * pages call their scroller `chat`, so one helper finds the top message in either. Fixed waits and
 * polls give both sides time to agree before anything is compared.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openMirrored } from '../../../test/mirrored.ts';
import { sharedBrowser } from '../../../test/web.ts';

const browser = await sharedBrowser();

/** Draws its newest messages, and 30 more whenever its top is near, as a chat does. Its agent writes all the while. */
const CHAT = `<!doctype html><body>
<div class="panel"><div id="chat" class="messages" role="region" tabindex="0" style="height:300px;overflow:auto"></div>
<textarea rows="1"></textarea></div>
<div id="list" style="height:100px;overflow:auto">${'<p>antes</p>'.repeat(20)}</div>
<script>
  let first = 150;
  const chat = document.getElementById('chat');
  const write = (text, height) => Object.assign(document.createElement('p'), { textContent: text, style: 'margin:0;height:' + height + 'px' });
  const add = () => {
    const anchor = chat.firstElementChild;
    const before = anchor ? anchor.getBoundingClientRect().top : 0;
    for (let count = 0; count < 30 && first > 0; count++) chat.prepend(write('mensaje ' + --first, 30 + first % 7 * 10));
    chat.scrollBy({ top: anchor ? anchor.getBoundingClientRect().top - before : chat.scrollHeight, behavior: 'instant' });
  };
  add();
  chat.scrollTop = 1e6;
  chat.addEventListener('scroll', () => { while (first > 0 && chat.scrollTop < 60) add(); });
  setInterval(() => {
    const isAtEnd = chat.scrollHeight - chat.scrollTop - chat.clientHeight < 2;
    chat.append(write('respuesta', 40));
    if (isAtEnd) chat.scrollTop = 1e6;
  }, 300);
</script>`;

/** Notes by how far the messages in view move with each frame. */
const watch = (page: Page) =>
  page.evaluate(() => {
    // The frame loop runs inside the page, so that a jump lasting a single frame is noted too;
    // polling from the test would miss it.
    const chat = document.getElementById('chat') as HTMLElement;
    const moves: (number | undefined)[] = [];
    let last = new Map<Element, number>();
    const look = () => {
      const { top: start, bottom: end } = chat.getBoundingClientRect();
      const shown = [...chat.children].map((message) => [message, message.getBoundingClientRect().top] as const);
      // A message counts as in view if even a part of it is, so a tall one cut off at the top
      // still serves for comparison.
      const now = new Map(shown.filter(([{ clientHeight }, top]) => top + clientHeight > start && top < end));
      const same = [...now.keys()].find((message) => last.has(message));
      // Positive means down: a message at 100 px in one frame and 250 px in the next gives 150.
      // The first look notes nothing, having nothing to compare with. Undefined stands for a frame
      // that shares no message with the one before.
      if (last.size > 0) moves.push(same && Number(now.get(same)) - Number(last.get(same)));
      last = now;
      requestAnimationFrame(look);
    };
    look();
    // The array itself becomes a global, so reading `moves` later yields all that was noted up to
    // then.
    Object.assign(globalThis, { moves });
  });

const firstInView = (page: Page) =>
  page.locator('#chat').evaluate((chat) => {
    // A message whose bottom is just at the edge no longer counts, one that is partly hidden does.
    // Texts with a number tell messages apart; the replies all read alike.
    const { top } = chat.getBoundingClientRect();
    return [...chat.children].find((message) => message.getBoundingClientRect().bottom > top)?.textContent;
  });

test.each([
  ['on a fast line', 0],
  ['on a slow one', 250],
])('who scrolls back gets to the first message, and none jumps while he reads, %s', async (_, delay) => {
  const { page, line } = await openMirrored(browser, CHAT);
  // The first 30 messages, 120 to 149, are 1770 px high in a box of 300, which puts the end at
  // 1470. Anything above 500 shows that the view has followed there.
  await expect.poll(() => page.locator('#chat').evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(500);
  line.delay = delay;
  await page.locator('#chat').hover();
  const turn = async () => {
    await page.mouse.wheel(0, -150);
    return firstInView(page);
  };
  // Until then he follows the agent.
  await turn();
  // Following the end moves every message up by 40 px with each reply. The watch starts only after
  // he has left the end, or those moves would count as jumps.
  await page.waitForTimeout(100);
  await watch(page);
  // Each poll turns the wheel once more. All 150 messages make 8940 px, so some sixty turns of 150
  // px are needed, with older messages loading above several times on the way.
  await expect.poll(turn, { timeout: 40_000, interval: 40 }).toBe('mensaje 0');
  const moves = (await page.evaluate('moves')) as (number | null)[];
  // The wheel only ever brings older messages down into view.
  expect(moves.filter((move) => move === null || move < -1)).toEqual([]);
});

test.each([
  ['the messages', '#chat', ['PageUp', 'ArrowUp', 'ArrowUp']],
  ['their composer', 'textarea', ['PageUp', 'PageUp']],
])(
  'on a slow line, each key that scrolls from %s does so at once, and no older one waits for it',
  async (_, from, keys) => {
    const { page, line, inputs } = await openMirrored(browser, CHAT);
    const chat = page.locator('#chat');
    const top = () => chat.evaluate(({ scrollTop }) => scrollTop);
    await expect.poll(top).toBeGreaterThan(500);
    await page.locator(from).focus();
    line.delay = 250;
    const before = await top();
    for (const key of keys) await page.keyboard.press(key);
    // Read once and not polled: a scroll that waited for the slow line would not have happened
    // yet. The chat is measured in both cases, even when the focus is in the composer.
    expect(before - (await top())).toBeGreaterThan(200);
    const press = async () => {
      await page.keyboard.press('PageUp');
      return firstInView(page);
    };
    await expect.poll(press, { timeout: 15_000, interval: 40 }).toBe('mensaje 0');
    // The keys have scrolled without any of them being sent as a key.
    expect(inputs.filter(({ event }) => event === 'keydown')).toEqual([]);
  },
);

test('whatever the page itself scrolls to comes into view, also right after the user has scrolled', async () => {
  const { page, worker } = await openMirrored(browser, CHAT);
  await expect.poll(() => page.locator('#chat').evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(500);
  await page.locator('#chat').hover();
  await page.mouse.wheel(0, -400);
  await page.waitForTimeout(600);
  // Within the first 30 messages, with 300 px of others above it. Scrolling to it thus stays clear
  // of the 60 px at which older ones load and shift everything.
  const found = 'mensaje 125';
  await worker.getByText(found).evaluate((message) => message.scrollIntoView());
  await expect.poll(() => firstInView(page)).toBe(found);
  await worker.evaluate('chat.scrollTop = 1e6');
  // Eight replies of 40 px fill the box of 300, so this may have to wait until enough have been
  // written.
  await expect.poll(() => firstInView(page)).toBe('respuesta');

  // At the start of a list, what is new is seen.
  await worker.evaluate(`document.getElementById('list').prepend(write('nuevo', 40))`);
  await page.getByText('nuevo').waitFor();
  // Holding on to the line that was first before would give 40 here, the height of the new one.
  expect(await page.locator('#list').evaluate(({ scrollTop }) => scrollTop)).toBe(0);
});

/** Wraps its text anew in a window of another width, and brings back what was at the top then, as a chat does. */
const TEXT = `<!doctype html><body><div id="chat" role="region" tabindex="0" style="height:300px;overflow:auto"></div>
<script>
  const chat = document.getElementById('chat');
  for (let at = 0; at < 100; at++) {
    chat.append(Object.assign(document.createElement('p'), { textContent: 'mensaje ' + at + ' con más'.repeat(at * 7 % 60 + 9) }));
  }
  const offsetOf = (message) => message.getBoundingClientRect().top - chat.getBoundingClientRect().top;
  let width, first, isAtEnd;
  const look = () => {
    if (chat.clientWidth !== width) return;
    first = [...chat.children].find((message) => offsetOf(message) + message.clientHeight > 0);
    isAtEnd = chat.scrollHeight - chat.scrollTop - chat.clientHeight < 2;
  };
  chat.addEventListener('scroll', look);
  new ResizeObserver(() => {
    width = chat.clientWidth;
    if (isAtEnd) chat.scrollTop = 1e6;
    else if (first) chat.scrollTop += offsetOf(first);
  }).observe(chat);
</script>`;

test.each([0, 250])('a window of another size shows the same messages, on a line of %d ms', async (delay) => {
  const { page, line } = await openMirrored(browser, TEXT);
  const chat = page.locator('#chat');
  line.delay = delay;
  await chat.hover();
  await page.mouse.wheel(0, 5000);
  await page.waitForTimeout(1000);
  const before = await firstInView(page);
  // Both widths are compared with the same message, so small shifts cannot add up unnoticed from
  // one size to the next.
  for (const width of [700, 1280]) {
    await page.setViewportSize({ width, height: 720 });
    await page.waitForTimeout(1500);
    expect(await firstInView(page)).toBe(before);
  }
  await page.mouse.wheel(0, 1e6);
  // The page notes that it is at its end only when it hears of the scroll, and that has to come
  // before the next size.
  await page.waitForTimeout(1000);
  await page.setViewportSize({ width: 700, height: 720 });
  await page.waitForTimeout(1500);
  const toEnd = await chat.evaluate(
    ({ scrollHeight, clientHeight, scrollTop }) => scrollHeight - clientHeight - scrollTop,
  );
  expect(toEnd).toBeLessThan(2);
});

test('a reload leaves the reader where he was, though the fonts come late', async () => {
  const { page, worker, inputs } = await openMirrored(browser, TEXT);
  await page.locator('#chat').hover();
  await page.mouse.wheel(0, 5000);
  // The page itself must have the place before the reload, since it is what the new view starts
  // from.
  await expect.poll(() => worker.evaluate('chat.scrollTop')).toBe(5000);
  await page.route('**/late.woff2', async (route) => {
    await new Promise((late) => setTimeout(late, 500));
    await route.fulfill({ path: 'node_modules/@fontsource/ubuntu-mono/files/ubuntu-mono-latin-400-normal.woff2' });
  });
  // Until the font arrives, the text is laid out in the serif one; then lines wrap elsewhere and
  // heights change under the reader.
  const style =
    '<style>@font-face { font-family: Late; src: url(/late.woff2) } body { font: 16px Late, serif }</style>';
  await page.route(page.url(), async (route) => {
    const answer = await route.fetch();
    await route.fulfill({ response: answer, body: (await answer.text()).replace('<body>', `${style}<body>`) });
  });
  // The wheel above may have sent scrolls of its own, so only what comes after this point counts.
  const count = inputs.length;
  await page.reload();
  await page.locator('#chat').waitFor();
  await page.waitForTimeout(1500);
  // A shift caused by the font must not be reported as a move of the user's.
  expect(inputs.slice(count).filter(({ event }) => event === 'scroll')).toEqual([]);
});
