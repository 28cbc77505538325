/*
 * Launches the whole application on a profile in which a server has left its page storage, and
 * checks what the desktop makes of it. One start meets a full disk and must go on; the other meets
 * a format it does not know and must stop.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchApp, startApp } from '../../../test/app.ts';
import { errorLog, pointAtRoot } from '../../../test/profile.ts';
import { createWorld } from '../../../test/world.ts';
import { lineOfChange } from '../../base/main/storage-log.ts';

test('the first start at the desk after a server tells of a full disk once, and has all words', async () => {
  const world = createWorld();
  pointAtRoot(world);
  const folder = join(world.profile, 'web');
  mkdirSync(folder, { mode: 0o700 });
  // One logged change is enough to make the profile look like a server's, as there is no desktop
  // log beside it.
  writeFileSync(join(folder, 'durable-state.log'), lineOfChange(['words', 'from a browser']));
  const app = await startApp({
    world,
    // Replaces `writeFileSync` before the application starts. Just the paths with `page-storage`
    // in them fail, so the rest of the profile can still be written.
    before: () => {
      const fs = process.getBuiltinModule('fs');
      const { writeFileSync: write } = fs;
      fs.writeFileSync = (file, ...rest) => {
        if (/page-storage/.test(String(file))) throw Object.assign(new Error('no space'), { code: 'ENOSPC' });
        return write(file, ...rest);
      };
    },
  });
  expect(await app.page.evaluate(() => localStorage.getItem('words'))).toBe('from a browser');
  // The dialog may come after the page is ready, hence the poll. The array has one element, so a
  // second dialog would fail the match.
  await expect
    .poll(() => app.control.dialogs())
    .toMatchObject([{ message: expect.stringContaining('libera espacio') }]);
});

test('a server of a later version has left what this desktop cannot read: it says so, and touches nothing', async () => {
  const world = createWorld();
  pointAtRoot(world);
  const folder = join(world.profile, 'web');
  mkdirSync(folder, { mode: 0o700 });
  writeFileSync(join(folder, 'durable-state.json'), '{"format":2}');
  const { exitCode } = await launchApp({ world });
  expect(await exitCode).toBe(1);
  expect(errorLog(world)).toEqual([expect.stringMatching(/durable-state/)]);
  // The text must be the same to the letter: a newer server may still need it.
  expect(readFileSync(join(folder, 'durable-state.json'), 'utf8')).toBe('{"format":2}');
});
