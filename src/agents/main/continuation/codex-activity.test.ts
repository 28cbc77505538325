/*
 * These tests build session trees with set change times and check which time is reported as the
 * newest. Times are given in seconds and reported in milliseconds.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { codexHome, userCodexHome } from '../../../accounts/main/cli-homes.ts';
import { latestCodexMtime } from './codex-activity.ts';

/** Files by their time of change, in seconds. */
function touch(home: string, files: Record<string, number>): void {
  for (const [name, time] of Object.entries(files)) {
    put(home, { [`sessions/${name}`]: '' });
    fs.utimesSync(join(home, 'sessions', name), time, time);
  }
}

// Folders named in digits are read from the highest name down, and reading stops after two that
// hold logs. So 03 and 02 give 2, and the 9 in folder 01 is not reached.
test.each<[string, Record<string, number>, number]>([
  ['no sessions', {}, 0],
  ['the day before, for a turn that crosses midnight', { '26/01/02/a.jsonl': 1, '26/01/01/a.jsonl': 2 }, 2],
  ['only two partitions', { '03/a.jsonl': 1, '02/01/a.jsonl': 2, '01/a.jsonl': 9 }, 2],
  ['empty partitions passed over', { '04/x.txt': 9, '03/01/x.txt': 9, '02/a.jsonl': 1, '01/a.jsonl': 2 }, 2],
  ['files beside folders, and every named folder', { 'a.jsonl': 1, '2/a.jsonl': 1, '1/a.jsonl': 1, 'x/a.jsonl': 3 }, 3],
])('the newest session file: %s', async (_name, files, seconds) => {
  const context = testContext();
  touch(codexHome(context.profile), files);
  expect(await latestCodexMtime(context, true)).toBe(seconds * 1000);
});

test("the user's own home counts only when asked for, and a failure keeps what was found", async () => {
  const context = testContext();
  touch(codexHome(context.profile), { '2/a.jsonl': 1 });
  // Folder 2 is read first, then the broken link in folder 1 ends the walk of this home. The 1
  // already found is kept, and the user's home is still read.
  put(codexHome(context.profile), { 'sessions/1/broken.jsonl': '-> nowhere' });
  touch(userCodexHome(context.world.home), { 'a.jsonl': 2 });
  expect([await latestCodexMtime(context, true), await latestCodexMtime(context, false)]).toEqual([1000, 2000]);
});
