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

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  dur?: number;
  args: { name?: string };
}

/** The longest task of the page's main thread while `act` runs: so long no key, click or frame gets through. */
export async function longestTask(page: Page, act: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser();
  if (!browser) throw new Error('The page has no browser to trace it.');
  await browser.startTracing(page, { categories: ['__metadata', 'disabled-by-default-devtools.timeline'] });
  await act();
  const { traceEvents }: { traceEvents: TraceEvent[] } = JSON.parse(String(await browser.stopTracing()));
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid} ${tid}`;
  const mains = new Set(traceEvents.filter(({ args }) => args?.name === 'CrRendererMain').map(threadOf));
  const tasks = traceEvents.filter((event) => event.name === 'RunTask' && mains.has(threadOf(event)));
  if (tasks.length === 0) throw new Error('The trace holds no task of the page.');
  return Math.max(...tasks.map(({ dur = 0 }) => dur)) / 1000;
}

/** The longest delay of the main loop since it was last asked. */
export async function watchMain({ main }: Running): Promise<() => Promise<number>> {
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
  const heldUp = await watchMain(app);
  const times = { enter: [] as number[], end: [] as number[], main: [] as number[] };
  for (let turn = 0; turn < TURNS; turn++) {
    await input.fill('Una más');
    await pause(UNDER_WAY);
    const send = async () => {
      await input.press('Enter');
      await pause(UNDER_WAY);
    };
    times.enter.push(await longestTask(page, send));
    await heldUp();
    const stop = async () => {
      await page.evaluate(() => window.api.abort(String(window.zuv.chatState.panels[0]?.reqId), 'stop'));
      await page.waitForFunction(() => !window.zuv.chatState.panels[0]?.busy);
      await pause(UNDER_WAY);
    };
    times.end.push(await longestTask(page, stop));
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
