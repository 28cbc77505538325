// What web mode costs the server itself: the proof that an input is on disk, the capture of its page, and its start.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { systemClock } from '../../src/base/clock.ts';
import { createJournal } from '../../src/web/main/journal/index.ts';
import { eventually } from '../attach.ts';
import { inputOf } from '../crash/web.ts';
import { startDisplay } from '../display.ts';
import { applicationOf, type Kit } from '../kit.ts';
import { freePort, prepareServer } from '../web.ts';
import { createWorld } from '../world.ts';
import { sideBySide, timed } from './bare.ts';
import { CARDS, timeToOpen } from './board.ts';
import { besideLimit, type Figure, median } from './figures.ts';
import { application, measureStart } from './frame.ts';
import type { Served } from './served.ts';
import { deskWith } from './window.ts';

/**
 * Each exported function times one piece of web mode's work and returns figures, with durations as
 * medians beside a yardstick taken in the same run. Commit and capture are timed inside a running
 * application, by a function handed to its main process. The journal runs in this process against
 * plain file writes, and the start is timed by spawning the server and polling its health path.
 * The loops written out here alternate the work with its yardstick, so that a slow spell of the
 * machine falls on both.
 */
const COMMITS = 15;
const INPUTS = 200;
const CAPTURES = 5;
const STARTS = 3;
const KB = 1000;

export async function measureCommit({ main }: Served): Promise<Figure> {
  // The function runs in the application's main process, where this module's names do not exist.
  // The number of rounds therefore goes in as an argument, and the function brings a `timed` of
  // its own.
  const { commits, bare } = await main(async ({ context }, rounds) => {
    const times = { commits: [] as number[], bare: [] as number[] };
    const window = context.mainWin();
    const timed = async (work: () => Promise<unknown>) => {
      const start = performance.now();
      await work();
      return performance.now() - start;
    };
    for (let round = 0; round < rounds; round++) {
      // Beginning and ending the effects stays outside the clock. What counts is the commit in the
      // page and then the wait for the chat store's flush.
      await window?.evaluate('api.webBeginEffects()');
      times.commits.push(
        await timed(async () => {
          await window?.evaluate('zuvWebCommit()');
          await context.stores.chats.convFlushedRef();
        }),
      );
      await window?.evaluate('api.webEndEffects()');
      // A trip to the page and back with next to no work in it, to tell the commit's cost from
      // that of getting there.
      times.bare.push(await timed(async () => window?.evaluate('0')));
    }
    return times;
  }, COMMITS);
  const yardstick = { name: 'one evaluation', value: median(bare) };
  return { name: 'commit with nothing to save', unit: 'ms', value: median(commits), yardstick, limit: 10 };
}

export async function measureJournal(kit: Kit): Promise<Figure> {
  const folder = join(createWorld(kit).folder, 'journal');
  const services = { fs, clock: systemClock, platform: process.platform };
  const journal = createJournal({ services, folder, epoch: 'one', onTimeout() {} });
  // Neither step does any work, so the time of an input is the journal's own.
  const steps = { validate: async () => {}, act: async () => ({ state: 'persisted' }) };
  // Append mode creates the file but not its folder, so the folder has to exist by now.
  const file = await fs.promises.open(join(folder, 'bare'), 'a');
  // Built once, outside the clock, so that the yardstick is writing alone and not serialising.
  const row = `${JSON.stringify({ ...inputOf(1), hash: '0'.repeat(64), at: 1 })}\n`;
  // Raised before each use: the inputs are numbered 1, 2, 3 and so on, and none repeats an earlier
  // number.
  let seq = 0;
  const taken = await sideBySide(
    INPUTS,
    () => journal.execute('tab-one', inputOf(++seq), steps),
    async () => {
      // Each row gets its own sync. One sync after both rows would make a cheaper yardstick than
      // two flushed rows.
      for (let write = 0; write < 2; write++) {
        await file.appendFile(row);
        await file.datasync();
      }
    },
  );
  await file.close();
  const yardstick = { name: 'two flushed rows', value: median(taken.bare) };
  return { name: 'one journalled input', unit: 'ms', value: median(taken.ours), yardstick, aim: 1.5 };
}

/** While no browser is connected, nothing else asks for the page's state. */
export async function measureCapture({ main, page }: Served): Promise<Figure[]> {
  // The cards have to be in the page first: each round looks up a `.kb-card` to change, and would
  // throw without one.
  await timeToOpen(page);
  const { walk, full, next } = await main(async ({ context }, rounds) => {
    const { fs, folders } = context.services;
    const mirror = fs.readFileSync(`${folders.application}/web/mirror.js`, 'utf8');
    const inMirror = async (script: string) => String(await context.mainWin()?.evaluate(script, 'isolated'));
    // The clock is read inside the page, so the trip from the main process does not count. The
    // result travels as JSON text because `inMirror` turns every answer into a string. `size`
    // counts characters, not bytes.
    const measure = async (work: string): Promise<{ time: number; size: number }> =>
      JSON.parse(
        await inMirror(`(() => {
          const start = performance.now();
          const answer = ${work};
          const time = performance.now() - start;
          return JSON.stringify({ time, size: String(answer).length });
        })()`),
      );
    /** With all that it has to tell. */
    const capture = (request: string) => `(() => {
      const told = [__zuvDomBridge.snapshot(${request}, 'bench')];
      while (!told.at(-1).endsWith('"left":0}}')) told.push(__zuvDomBridge.more());
      return told.join('');
    })()`;
    const taken = { walk: [] as number[], full: [] as number[], next: [] as { time: number; size: number }[] };
    for (let round = 0; round < rounds; round++) {
      const count = 'let count = 0; for (const each of document.querySelectorAll("*")) count += each.childNodes.length';
      taken.walk.push((await measure(`(() => { ${count}; return count; })()`)).time);
      // The script is evaluated anew in each round, off the clock. The full capture has to come
      // before the change, so that the next one has a single added text to tell.
      await inMirror(mirror);
      taken.full.push((await measure(capture('{ full: true }'))).time);
      await inMirror(`document.querySelector('.kb-card').querySelector('*').append('Otro texto ${round}')`);
      // A capture is joined from its parts until one says that nothing is left, so time and size
      // are those of the whole. A size of 12,400 characters is reported as 12.4.
      taken.next.push(await measure(capture('{}')));
    }
    return taken;
  }, CAPTURES);
  const time = median(full);
  const whole = { name: 'of all', value: time };
  return [
    {
      name: `capture of ${CARDS} cards`,
      unit: 'ms',
      value: time,
      yardstick: { name: 'a walk over it', value: median(walk) },
      limit: 150,
    },
    {
      name: 'capture of one changed text',
      unit: 'ms',
      value: median(next.map((one) => one.time)),
      yardstick: whole,
      aim: 0.25,
    },
    besideLimit('size of that capture', median(next.map(({ size }) => size)) / KB, 20, 'KB'),
  ];
}

/**
 * A refused connection or a status other than 200 resolves to false instead of rejecting, so that
 * the caller can simply ask again. The connection goes to the loopback address, while the Host
 * header carries the given name.
 */
const isServing = (port: number, host: string) =>
  new Promise<boolean>((resolve) => {
    const asked = request({ port, host: '127.0.0.1', path: '/health', headers: { host } }, (answer) => {
      // The body is not wanted, but left unread it would keep the connection occupied.
      answer.resume();
      resolve(answer.statusCode === 200);
    });
    asked.on('error', () => resolve(false)).end();
  });

export async function measureStarts(kit: Kit): Promise<Figure> {
  const display = await startDisplay();
  const desktop = application(kit, display.name);
  const world = deskWith(kit, { uno: [null] }, []);
  const port = await freePort();
  const env = { ...world.env, ...(await prepareServer(world, 'https://localhost', port)) };
  const times = { served: [] as number[], painted: [] as number[] };
  try {
    for (let start = 0; start < STARTS; start++) {
      times.painted.push(Number((await measureStart(desktop)).paint));
      const server = spawn(process.execPath, [join(applicationOf(kit), 'main.cjs')], { env, stdio: 'ignore' });
      // Listened for before the kill, so that the exit cannot be missed. Every round uses the same
      // port: a server that was still running would answer the next round's question at once.
      const ended = once(server, 'exit');
      times.served.push(await timed(() => eventually('the server', () => isServing(port, 'localhost'))));
      server.kill();
      await ended;
    }
  } finally {
    await display.stop();
  }
  const yardstick = { name: 'desktop, first paint', value: median(times.painted) };
  return { name: 'start to serving browsers', unit: 'ms', value: median(times.served), yardstick, aim: 1.3 };
}
