// The built application beside a bare Chromium window with the same switches, on a display of their own.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { baseSwitches, browserFolderOf } from '../../src/shell/main/index.ts';
import { attach, DEBUGGING_PORT } from '../attach.ts';
import { startDisplay } from '../display.ts';
import { applicationOf, type Kit } from '../kit.ts';
import { pointAtRoot } from '../profile.ts';
import { createWorld } from '../world.ts';
import { type Figure, median } from './figures.ts';
import { memoryOfTree } from './memory.ts';

const STARTS = 9;
const CALLS = 2_000;
/** Nothing looks at a start until it is over. */
const UNDISTURBED = 3_000;

interface Contender {
  command: string;
  args: string[];
  env: Record<string, string>;
  browserFolder: string;
  /** What else is measured on its page, in milliseconds. */
  more(page: Page, startedAt: number): Promise<Record<string, number>>;
}

/**
 * Gives the moment of a performance entry in milliseconds since the epoch, so that a time from the
 * page can be set against startedAt, which this process takes in the same way. A missing entry
 * gives NaN.
 */
const timeOf = (page: Page, entry: string) =>
  page.evaluate(
    (name) => performance.timeOrigin + (performance.getEntriesByName(name)[0]?.startTime ?? Number.NaN),
    entry,
  );

export function application(kit: Kit, DISPLAY: string): Contender {
  const world = createWorld(kit);
  pointAtRoot(world);
  const roundTrip = (page: Page, member: 'zuvRoot' | 'zuvRootSync') =>
    page.evaluate(
      async ([name, calls]) => {
        const start = performance.now();
        // Each call waits for the one before, and the clock runs in the page, so the driver's own
        // traffic stays out of the average.
        for (let call = 0; call < calls; call++) await window.api[name]();
        return (performance.now() - start) / calls;
      },
      [member, CALLS] as const,
    );
  return {
    command: process.execPath,
    args: [join(applicationOf(kit), 'main.cjs')],
    env: { ...world.env, DISPLAY, ZUV_BROWSER_ARGS: DEBUGGING_PORT },
    browserFolder: browserFolderOf(world.profile),
    more: async (page, startedAt) => ({
      booted: (await timeOf(page, 'booted')) - startedAt,
      invoke: await roundTrip(page, 'zuvRoot'),
      call: await roundTrip(page, 'zuvRootSync'),
    }),
  };
}

function bareWindow(kit: Kit, DISPLAY: string): Contender {
  const world = createWorld(kit);
  const env = { ...world.env, DISPLAY };
  // A profile folder of its own makes Chromium start a browser rather than hand the page to one
  // that is already running. attach is given the same folder.
  const browserFolder = join(world.folder, 'chromium');
  const document = join(world.folder, 'index.html');
  // A page without any content reports no paint.
  fs.writeFileSync(document, '<!doctype html>.');
  const switches = baseSwitches({ env, platform: process.platform, fs });
  return {
    command: kit.chromium,
    args: [
      ...switches,
      DEBUGGING_PORT,
      `--user-data-dir=${browserFolder}`,
      '--start-maximized',
      `--app=${pathToFileURL(document)}`,
    ],
    env,
    browserFolder,
    async more(page) {
      const session = await page.context().newCDPSession(page);
      const start = performance.now();
      // The expression costs next to nothing, so the time is that of the protocol itself. It is
      // the yardstick for both kinds of call that the application is measured on.
      for (let call = 0; call < CALLS; call++) await session.send('Runtime.evaluate', { expression: '1' });
      return { command: (performance.now() - start) / CALLS };
    },
  };
}

/**
 * Takes one start from spawn to exit: lets it run alone, weighs it, then attaches and reads the
 * times that the page kept. The paint can be read this late because the browser has recorded when
 * it happened.
 */
export async function measureStart({
  command,
  args,
  env,
  browserFolder,
  more,
}: Contender): Promise<Record<string, number>> {
  const startedAt = performance.timeOrigin + performance.now();
  const child = spawn(command, args, { env, stdio: 'ignore' });
  // Listening begins before the first await, so an early exit is not missed.
  const ended = once(child, 'exit');
  try {
    await pause(UNDISTURBED);
    // Weighed before attach, so that the debugging session and the thousands of calls in more add
    // nothing.
    const memory = memoryOfTree(Number(child.pid));
    const { browser, page } = await attach(browserFolder);
    const sample = {
      memory,
      paint: (await timeOf(page, 'first-contentful-paint')) - startedAt,
      ...(await more(page, startedAt)),
    };
    await browser.close();
    return sample;
  } finally {
    // This matters when something failed on the way and the process still runs. Waiting for the
    // exit keeps two starts from sharing a profile folder.
    child.kill();
    await ended;
  }
}

export async function benchFrame(kit: Kit): Promise<Figure[]> {
  const display = await startDisplay();
  const contenders = { ours: application(kit, display.name), bare: bareWindow(kit, display.name) };
  const samples = { ours: [] as Record<string, number>[], bare: [] as Record<string, number>[] };
  try {
    for (let start = 0; start < STARTS; start++) {
      // Taking turns spreads a slow spell of the machine over both. The contenders are made once,
      // so the first start of each meets a new profile and the other eight a used one, and the
      // median is hardly moved by that first one.
      for (const who of ['ours', 'bare'] as const) samples[who].push(await measureStart(contenders[who]));
    }
  } finally {
    await display.stop();
  }
  const of = (who: keyof typeof samples, what: string) => median(samples[who].map((sample) => Number(sample[what])));
  const window = (what: string) => ({ name: 'bare window', value: of('bare', what) });
  const command = { name: 'bare protocol command', value: of('bare', 'command') };
  // The bare window has no sign-in buttons, so that figure is set against its first paint and has
  // no aim.
  return [
    { name: 'start to first paint', unit: 'ms', value: of('ours', 'paint'), yardstick: window('paint'), aim: 1.5 },
    { name: 'start to sign-in buttons', unit: 'ms', value: of('ours', 'booted'), yardstick: window('paint') },
    {
      name: 'memory of the process tree',
      unit: 'MB',
      value: of('ours', 'memory'),
      yardstick: window('memory'),
      aim: 1.3,
    },
    { name: 'round trip of an invoke', unit: 'ms', value: of('ours', 'invoke'), yardstick: command },
    { name: 'round trip of a blocking call', unit: 'ms', value: of('ours', 'call'), yardstick: command },
  ];
}
