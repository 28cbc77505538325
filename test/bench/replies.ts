// What a person waits for in the real window, beside what the agent's CLI takes: from Enter until that begins, and from
// its last event until the reply is painted.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { cliPaths } from '../../src/accounts/main/cli-paths.ts';
import type { Kit } from '../kit.ts';
import { DEFAULT_REPLY, type Run } from '../standins/index.ts';
import { ownArguments, runBare } from './bare.ts';
import { chatOfSize } from './conversations.ts';
import { type Figure, median } from './figures.ts';
import { inWindow, type Running, SETTLED } from './window.ts';

const TURNS = 31;
/** One megabyte together. */
const CHATS = 10;
const BETWEEN_TURNS = 300;

/**
 * Counted from the epoch, as in the page, so that times taken in different processes can be
 * subtracted from each other.
 */
const now = () => performance.timeOrigin + performance.now();

/** When the user last pressed Enter, and when a reply was last painted. */
const watchPage = (page: Page) =>
  page.evaluateHandle((reply) => {
    const times = { entered: 0, painted: 0 };
    const pageNow = () => performance.timeOrigin + performance.now();
    // Listening on the window in the capture phase comes before the handlers of the text field, so
    // their work counts as part of the wait.
    addEventListener(
      'keydown',
      ({ key }) => {
        if (key === 'Enter') times.entered = pageNow();
      },
      true,
    );
    const messages = document.querySelector('.panel .messages');
    if (!messages) throw new Error('There is no chat.');
    // Only direct children of the list are watched: a reply is noticed when an element holding its
    // text is added, not when text changes inside one already there.
    new MutationObserver((changes) => {
      const added = changes.flatMap(({ addedNodes }) => [...addedNodes]);
      if (!added.some(({ textContent }) => textContent?.includes(reply))) return;
      // The frame is on its way to the screen once its callbacks have run.
      requestAnimationFrame(() => {
        setTimeout(() => {
          times.painted = pageNow();
        });
      });
    }).observe(messages, { childList: true });
    return times;
  }, DEFAULT_REPLY);

async function measureTurns({ page, world }: Running) {
  world.claude.always('reply');
  cliPaths.CLAUDE_BIN = world.claude.path;
  const input = page.locator('.panel textarea');
  await page.waitForSelector('.msg');
  await pause(SETTLED);
  const times = await watchPage(page);
  // Looks at the log anew on each call. After `runBare` the last run is the bare one, so the
  // window's own run has to be kept in `run` before that.
  const lastRun = () => world.claude.runs('turn').at(-1) as Run & { answeredAt: number };
  const taken = { start: [] as number[], bareStart: [] as number[], end: [] as number[], bareEnd: [] as number[] };
  for (let turn = 0; turn < TURNS; turn++) {
    await input.fill('Sigue');
    await pause(BETWEEN_TURNS);
    await input.press('Enter');
    // Both times outlive their turn. After a reply painted at 1400, Enter at 2000 makes the
    // condition false again until this turn's reply is painted, say at 2300.
    await page.waitForFunction(({ entered, painted }) => painted > entered, times);
    const { entered, painted } = await times.jsonValue();
    const run = lastRun();
    // With Enter at 1000, the CLI started at 1080, its answer at 1180 and the paint at 1210, the
    // start takes 80 ms and the end 30.
    taken.start.push(run.startedAt - entered);
    taken.end.push(painted - run.answeredAt);

    const began = now();
    // The same arguments and input as in the window's turn, so that the difference is what the
    // application adds.
    await runBare(world, 'claude', ownArguments(world, run), () => {}, run.stdin);
    const ended = now();
    taken.bareStart.push(lastRun().startedAt - began);
    taken.bareEnd.push(ended - lastRun().answeredAt);
  }
  return taken;
}

export async function benchReplies(kit: Kit): Promise<Figure[]> {
  const chats = Array.from({ length: CHATS }, (_, n) => chatOfSize(`chat${n}`, 1 / CHATS));
  const taken = await inWindow(kit, { uno: ['chat0'] }, chats, measureTurns);
  const beside = (name: string, ours: number[], bare: number[], aimAbove: number): Figure => ({
    name,
    unit: 'ms',
    value: median(ours),
    yardstick: { name: 'the CLI alone', value: median(bare) },
    aimAbove,
  });
  return [
    beside('Enter to the start of the CLI', taken.start, taken.bareStart, 60),
    beside('last event to the painted reply', taken.end, taken.bareEnd, 50),
  ];
}
