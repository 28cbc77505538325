// A long chat in the real window and in a store of 100 MB: how long Enter and the end of a turn keep the page still, and
// how long the save at that end holds up the main process.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Kit } from '../kit.ts';
import { chatOfSize, SMALL_CHATS } from './conversations.ts';
import { besideLimit, type Figure, median } from './figures.ts';
import { inWindow, type Running, SETTLED } from './window.ts';

/** The first is short, and shows what Enter costs in any chat. */
const CHATS = [
  { megabytes: 0.01, still: 16, heldUp: 50 },
  { megabytes: 5, still: 16, heldUp: 50 },
  { megabytes: 30, still: 50, heldUp: 100 },
];
const TURNS = 7;
const UNDER_WAY = 1_000;

/**
 * Answers the longest time between two ticks of the page since it was last asked. They come every 4 ms: a page that never
 * rests would make so much garbage that collecting it counted most.
 */
const watchPage = (page: Page) =>
  page.evaluateHandle(() => {
    let last = performance.now();
    let longest = 0;
    setInterval(() => {
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    }, 4);
    return () => {
      const answer = longest;
      longest = 0;
      return answer;
    };
  });

/** The same for the main process. */
async function watchMain({ main }: Running): Promise<() => Promise<number>> {
  await main(() => {
    const { monitorEventLoopDelay } = process.getBuiltinModule('node:perf_hooks');
    const delays = monitorEventLoopDelay({ resolution: 1 });
    delays.enable();
    Reflect.set(globalThis, 'delays', delays);
  });
  return () =>
    main(() => {
      const delays = Reflect.get(globalThis, 'delays');
      const longest = delays.max / 1e6;
      delays.reset();
      return longest;
    });
}

async function measureTurns(app: Running) {
  const { page } = app;
  const input = page.locator('.panel textarea');
  await page.waitForSelector('.msg');
  await pause(SETTLED);
  const [still, heldUp] = [await watchPage(page), await watchMain(app)];
  const longest = () => still.evaluate((read) => read());
  const times = { enter: [] as number[], end: [] as number[], main: [] as number[] };
  for (let turn = 0; turn < TURNS; turn++) {
    await input.fill('Una más');
    await pause(UNDER_WAY);
    await longest();
    await input.press('Enter');
    await pause(UNDER_WAY);
    times.enter.push(await longest());
    await heldUp();
    await page.evaluate(() => window.api.abort(String(window.zuv.chatState.panels[0]?.reqId), 'stop'));
    await page.waitForFunction(() => !window.zuv.chatState.panels[0]?.busy);
    await pause(UNDER_WAY);
    times.end.push(await longest());
    times.main.push(await heldUp());
  }
  return times;
}

export async function benchSaving(kit: Kit): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const { megabytes, still, heldUp } of CHATS) {
    const others = Array.from({ length: SMALL_CHATS }, (_, n) => chatOfSize(`small${n}`, 0.2));
    const chats = [chatOfSize('long', megabytes), ...others];
    const { enter, end, main } = await inWindow(kit, { uno: ['long'], dos: [] }, chats, measureTurns);
    figures.push(
      besideLimit(`page still, first Enter, ${megabytes} MB`, Number(enter[0]), still),
      besideLimit(`page still, Enter, ${megabytes} MB`, median(enter), still),
      besideLimit(`page still, end of a turn, ${megabytes} MB`, median(end), still),
      besideLimit(`main loop, the same save, ${megabytes} MB`, median(main), heldUp),
    );
  }
  return figures;
}
