// Chats in the real window: opening one, typing while agents work, and what a panel weighs.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Kit } from '../kit.ts';
import { besideLimit, type Figure, median, percentile } from './figures.ts';
import { memoryOfTree } from './memory.ts';
import { inWindow, longChats, MESSAGES, type Running, SETTLED } from './window.ts';

export const WORKING = 8;
const EVENTS_A_SECOND = 10;
const TYPED = 'Mientras trabajan, escribo la siguiente tarea con calma. '.repeat(4);

/**
 * One chat more than there are agents: setToWork starts a turn in the first eight panels, and
 * framesWhileTyping types into the last one, which stays idle.
 */
const CHATS = longChats(WORKING + 1);

const VERY_LONG = 5000;
const JUMPS = 9;

/** From the click in the history list to the end of the first frame that holds a message. */
async function timeToOpen(page: Page, title: string): Promise<number> {
  await page.click('#historyBtn');
  const time = await page
    .locator('#historyItems')
    .getByText(title)
    .evaluate(async (item: HTMLElement) => {
      // The wait below ends when the first message in the document is another element than this
      // one, so messages that were already on the page don't count.
      const before = document.querySelector('.msg');
      const start = performance.now();
      item.click();
      do await new Promise(requestAnimationFrame);
      while (document.querySelector('.msg') === before);
      // A frame callback runs before its frame is painted. The timer set from it comes after, so
      // the time takes in that layout and paint.
      await new Promise((painted) => setTimeout(painted));
      return performance.now() - start;
    });
  await pause(500);
  return time;
}

/**
 * Times the gaps between frames. The list lives in the page and is copied out once at the end, so
 * reading it does not disturb the typing. Its first entry is the start, not a frame: times of 0,
 * 16 and 50 give gaps of 16 and 34.
 */
export async function framesWhileTyping(page: Page): Promise<number[]> {
  const frames = await page.evaluateHandle(() => {
    const times: number[] = [];
    const note = () => {
      times.push(performance.now());
      requestAnimationFrame(note);
    };
    note();
    return times;
  });
  await page.locator('.panel textarea').last().pressSequentially(TYPED, { delay: 40 });
  const times = await frames.jsonValue();
  return times.slice(1).map((time, index) => time - Number(times[index]));
}

interface Wanted {
  selector: string;
  text: string;
}

/** From the event to the end of the first frame that shows such an element with the text in it. */
export async function timeToShow(
  page: Page,
  event: 'keydown' | 'input' | 'pointerdown',
  wanted: Wanted,
  act: () => Promise<void>,
): Promise<number> {
  const measured = await page.evaluateHandle(
    ([event, { selector, text }]) => {
      const isShown = () =>
        [...document.querySelectorAll(selector)].some((element) => {
          // Being in the document is not enough: the top edge must lie inside the window, so a
          // jump counts only once it has scrolled there.
          const { top } = element.getBoundingClientRect();
          return top > 0 && top < innerHeight && element.textContent.includes(text);
        });
      const time = new Promise<number>((resolve) => {
        const measure = async () => {
          const start = performance.now();
          do await new Promise(requestAnimationFrame);
          while (!isShown());
          setTimeout(() => resolve(performance.now() - start));
        };
        // In the capture phase at the document, the clock starts before any handler on the element
        // itself, so the page's own work on the event is counted.
        document.addEventListener(event, measure, { capture: true, once: true });
      });
      // The promise travels inside an object because evaluateHandle waits for a bare one, and then
      // act, which causes the event, would never run.
      return { time };
    },
    [event, wanted] as const,
  );
  await act();
  return measured.evaluate(({ time }) => time);
}

/**
 * With its brackets the text fits message 0 but not (10) or (100).
 */
const firstMessage = (selector: string): Wanted => ({ selector, text: '(0)' });

async function jumpsToFirst({ page }: Running) {
  const times = { key: [] as number[], find: [] as number[] };
  const press = async (key: string) => {
    await page.keyboard.press(key);
    await pause(200);
  };
  await page.focus('.panel textarea');
  // A measurement needs the first message out of view beforehand, else the first frame would
  // already end it. That is why Control+ArrowDown follows each jump and each search.
  for (let jump = 0; jump < JUMPS; jump++) {
    times.key.push(
      await timeToShow(page, 'keydown', firstMessage('.msg'), () => page.keyboard.press('Control+ArrowUp')),
    );
    await press('Control+ArrowDown');
    await press('Control+f');
    const find = () => page.fill('#findInput', '(0)');
    times.find.push(await timeToShow(page, 'input', firstMessage('.find-hit.current'), find));
    await press('Escape');
    await press('Control+ArrowDown');
  }
  return times;
}

/**
 * The turns are real, but most wait for a slot, so the main process sends the progress of all of them itself. It tells
 * what time it is.
 */
export async function setToWork({ page, main }: Pick<Running, 'page' | 'main'>): Promise<void> {
  for (const input of (await page.locator('.panel textarea').all()).slice(0, WORKING)) {
    await input.fill('Sigue');
    await input.press('Enter');
  }
  await pause(SETTLED);
  const requests = await page.evaluate(() => window.zuv.chatState.panels.flatMap(({ reqId }) => reqId ?? []));
  await main(
    ({ context }, { requests, every }) => {
      let tokens = 0;
      // Each request has its own timer of 100 ms, so eight requests make 80 events a second. The
      // token count is shared and goes up with each event, so no two events are alike.
      for (const reqId of requests) {
        const progress = () => ({ reqId, label: '', summary: `Reading ${Date.now()}.ts`, tokens: tokens++ });
        setInterval(() => context.sendToPage('chat:progress', progress()), every).unref();
      }
    },
    { requests, every: 1000 / EVENTS_A_SECOND },
  );
}

export async function benchChats(kit: Kit): Promise<Figure[]> {
  const one = await inWindow(kit, { uno: [null] }, CHATS, async ({ page, pid }) => {
    const memory = memoryOfTree(pid);
    const times: number[] = [];
    // The order matters: the first time stands for the cold opening and gets a figure of its own.
    for (const { title = '' } of CHATS) times.push(await timeToOpen(page, title));
    return { memory, times };
  });
  const ids = CHATS.map(({ id }) => id);
  const nine = await inWindow(kit, { uno: ids }, CHATS, async (app) => {
    // Weighed before the work starts, as the other run is weighed before it opens a chat. Were it
    // 700 MB against 520, each of the nine panels would count for 20 MB.
    const memory = memoryOfTree(app.pid);
    await setToWork(app);
    return { memory, frames: await framesWhileTyping(app.page) };
  });
  const jumps = await inWindow(kit, { uno: ['chat0'] }, longChats(1, VERY_LONG), jumpsToFirst);
  return [
    besideLimit(`to the start of ${VERY_LONG} messages`, median(jumps.key), 33),
    besideLimit(`first match in ${VERY_LONG} messages`, median(jumps.find), 300),
    besideLimit(`opening ${MESSAGES} messages`, median(one.times), 100),
    besideLimit('the same, the first time', Number(one.times[0]), 100),
    besideLimit(`frame 95 of 100, ${WORKING} agents at work`, percentile(nine.frames, 95), 32),
    {
      name: 'memory of an open panel',
      unit: 'MB',
      value: (nine.memory - one.memory) / ids.length,
      yardstick: { name: 'with one empty panel', value: one.memory },
    },
  ];
}
