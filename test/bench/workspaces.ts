// Switching between two workspaces whose panels hold long chats.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Kit } from '../kit.ts';
import { besideLimit, type Figure, median } from './figures.ts';
import { inWindow, longChats } from './window.ts';

/**
 * Times the switch between two workspaces by clicking back and forth in one running window. The
 * clock runs inside the page, so the driver's own delays stay out. The first switch is reported
 * apart from the later ones, which serve as its yardstick.
 */
const PANELS = 9;
const SWITCHES = 15;

/** From the click in the drop-down to the end of the first frame in which every panel shows its chat. */
async function timeToSwitch(page: Page, workspace: string): Promise<number> {
  await page.click('#wsMenuBtn');
  // Opening the drop-down is not part of the time.
  await pause(300);
  const time = await page
    .locator('#wsList')
    .getByText(workspace)
    .evaluate(async (chip: HTMLElement) => {
      const start = performance.now();
      chip.click();
      // Waits for at least one frame, then for as many as it takes until no panel lacks a message.
      do await new Promise(requestAnimationFrame);
      while (window.zuv.chatState.panels.some(({ messages }) => !messages.querySelector('.msg')));
      // A frame callback runs before its frame is painted; the timeout comes after, so the
      // painting counts too.
      await new Promise((painted) => setTimeout(painted));
      return performance.now() - start;
    });
  await pause(1200);
  return time;
}

export async function benchWorkspaces(kit: Kit): Promise<Figure[]> {
  const chats = longChats(2 * PANELS);
  const ids = chats.map(({ id }) => id);
  const spaces = { uno: ids.slice(0, PANELS), dos: ids.slice(PANELS) };
  const [first = Number.NaN, ...times] = await inWindow(kit, spaces, chats, async ({ page }) => {
    const times: number[] = [];
    // Sixteen switches for `SWITCHES` of 15: the first is split off above, which leaves fifteen
    // for the median.
    for (let n = 0; n <= SWITCHES; n++) times.push(await timeToSwitch(page, n % 2 === 0 ? 'dos' : 'uno'));
    return times;
  });
  return [
    besideLimit(`switching, ${PANELS} panels`, median(times), 50),
    {
      name: 'the first visit, which loads them',
      unit: 'ms',
      value: first,
      yardstick: { name: 'a later one', value: median(times) },
    },
  ];
}
