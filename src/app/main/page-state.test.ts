/*
 * Checks that page storage survives each change between desktop and web mode. The tests use real
 * files in a fresh profile and open the storage again for each simulated start. Since opening is
 * lazy, the takeover from the other mode happens at the first read or change, not in `open`.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { crashMatrix } from '../../../test/crash.ts';
import { systemError, watchedFs } from '../../../test/faults.ts';
import { createWorld } from '../../../test/world.ts';
import type { PageStorage } from '../../shell/index.ts';
import { openPageStorage } from './page-state.ts';

const open = (profile: string, isWeb: boolean) =>
  openPageStorage({ fs, clock: manualClock(), platform: process.platform }, profile, isWeb);

/** The second change comes after all that the first has left to do, as after the end of a run. */
async function lastChange(storage: PageStorage, draft: string): Promise<void> {
  await storage.change(['draft', draft]);
  await storage.change(['draft', draft]);
}

/**
 * Reading counts as a start in that mode: it can take the profile over and so change the files.
 */
const draftIn = async (profile: string, isWeb: boolean) =>
  Object.fromEntries(await open(profile, isWeb).read()).draft as string | undefined;

function filesIn(profile: string): string[] {
  return fs.readdirSync(profile, { recursive: true }).map(String).sort();
}

test('a profile that serves the desktop and the web by turns goes on with what is newer, whatever the clock says', async () => {
  const { profile } = createWorld();
  fs.mkdirSync(profile, { recursive: true, mode: 0o700 });
  let words: string | undefined;
  let year = 2030;
  // This order contains all four successions: desktop to web, web to web, web to desktop and
  // desktop to desktop.
  for (const isWeb of [false, true, true, false, false, true, false]) {
    const storage = open(profile, isWeb);
    expect(Object.fromEntries(await storage.read()).draft).toBe(words);
    // The year falls by one each round, and all files are then dated back to it. Later words thus
    // lie in files with earlier dates, and a choice by date would be misled.
    words = `written ${isWeb ? 'from a browser' : 'at the desk'} in ${year--}`;
    await storage.change(['draft', words]);
    await storage.change(['gone', 'x']);
    await storage.change(['gone']);
    const then = new Date(year, 0);
    for (const name of filesIn(profile)) fs.utimesSync(join(profile, name), then, then);
  }
  // The last round was at the desk, so this read makes the web take over once more. It moves the
  // server's former map aside, which the next lines look for.
  expect(await draftIn(profile, true)).toBe(words);
  const replaced = fs.readFileSync(join(profile, 'web', 'durable-state.json.older'), 'utf8');
  expect(replaced).toContain('from a browser');
});

test('after a server, the desktop starts on a full disk too, with all words, and keeps new ones once there is room', async () => {
  const { profile } = createWorld();
  fs.mkdirSync(profile, { recursive: true, mode: 0o700 });
  await lastChange(open(profile, true), 'from a browser');
  const disk = { isFull: true };
  // Fails every call whose name begins with `write` or `appendFile`, while reads still work. The
  // desktop then cannot make its own log and stays with the server's map.
  const full = watchedFs(({ name }) => {
    if (disk.isFull && /^(write|appendFile)/.test(name)) throw systemError('ENOSPC');
  });
  const storage = openPageStorage({ fs: full, clock: manualClock(), platform: process.platform }, profile, false);
  // `isAwaited` is true because the map is still in use, and the page has to wait for each of its
  // changes.
  expect([storage.isAwaited, await storage.read()]).toEqual([true, [['draft', 'from a browser']]]);
  await expect(storage.change(['draft', 'at the desk'])).rejects.toThrow('ENOSPC');
  disk.isFull = false;
  // The same storage object goes on with the map, even with room again. The next start is the one
  // that moves the words into the desktop's log.
  await lastChange(storage, 'at the desk');
  const next = open(profile, false);
  expect([await next.read(), next.isAwaited]).toEqual([[['draft', 'at the desk']], false]);
});

test('a second start that finds the profile in use has touched nothing', async () => {
  const { profile } = createWorld();
  fs.mkdirSync(profile, { recursive: true, mode: 0o700 });
  await lastChange(open(profile, true), 'from a browser');
  const before = filesIn(profile);
  // Nothing has been opened yet, so `flush` has no storage to pass the call to and must not create
  // one.
  open(profile, false).flush();
  expect(filesIn(profile)).toEqual(before);
});

// `wasWeb` names the mode that wrote last, before the other takes over.
test.each([
  ['web', 'takeOverForWeb', false],
  ['desktop', 'takeOverForDesktop', true],
])('a first start of the %s that is cut loses no word', { timeout: 300_000 }, (_, act, wasWeb) =>
  crashMatrix({
    script: 'web',
    act,
    async prepare({ profile }) {
      fs.mkdirSync(profile, { recursive: true, mode: 0o700 });
      // The mode about to take over has older words of its own in the profile, which must not win
      // over the newer ones.
      await lastChange(open(profile, !wasWeb), 'older');
      const storage = open(profile, wasWeb);
      await storage.change(['draft', 'newer']);
      await storage.change(['more', 'words']);
    },
    async check({ profile }) {
      // Each read may convert the profile, so the return to the former mode is tried on a copy.
      // The original then shows the takeover being completed, and after it the way back.
      const copy = `${profile}-copy`;
      fs.cpSync(profile, copy, { recursive: true });
      expect(await draftIn(copy, wasWeb)).toBe('newer');
      expect(await draftIn(profile, !wasWeb)).toBe('newer');
      expect(await draftIn(profile, wasWeb)).toBe('newer');
    },
  }),
);
