/*
 * Runs the import tool as a child process on scratch profiles and checks its exit status, its
 * report and the files it leaves. The first test follows a new profile through inspection, import,
 * repetition and a conflicting source. The second starts from a desktop's log and holds the
 * profile's lock in the test process itself.
 */
import { execFile } from 'node:child_process';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { systemClock } from '../src/base/clock.ts';
import { lineOfChange } from '../src/base/main/storage-log.ts';
import { takeLock } from '../src/shell/main/lock.ts';
import { createWorld } from '../test/world.ts';

vi.setConfig({ testTimeout: 60_000 });

/** As text: a plain record would lose the key "__proto__". */
const SOURCE = '{"zeta":"ñ\\u0000\\n","__proto__":"own","":"x"}';

function setUp() {
  const { folder, env } = createWorld();
  const [profile, source, backup] = ['profile', 'source.json', 'backup.json'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  // Settles for a failed run too, so that tests can check its status and stderr. The report is the
  // last line that starts with a brace, and stays undefined when the tool refuses before printing
  // one.
  const run = (mode: string, state = SOURCE) => {
    fs.writeFileSync(source, state);
    const given = { ZUV_IMPORT_PROFILE: profile, ZUV_IMPORT_SOURCE: source, ZUV_IMPORT_BACKUP: backup };
    // It may have to ask this process whether it is in the profile.
    return new Promise((settle) => {
      const args = ['tools/run.mjs', 'import-state', mode];
      const child = execFile(process.execPath, args, { env: { ...env, ...given } }, (_, stdout, stderr) => {
        const report = stdout.split('\n').findLast((line) => line.startsWith('{'));
        settle({ status: child.exitCode, stderr, report: report && JSON.parse(report) });
      });
    });
  };
  const checkpoint = join(profile, 'web', 'durable-state.json');
  // The text alone would not show a rewrite with equal content. A replaced file has another inode,
  // and a touched one other times; the nanosecond fields exist only with `bigint`.
  const seen = () => {
    const { ino, mode, mtimeNs, ctimeNs } = fs.statSync(checkpoint, { bigint: true });
    return [fs.readFileSync(checkpoint, 'utf8'), ino, mode, mtimeNs, ctimeNs];
  };
  return { profile, backup, run, checkpoint, seen };
}

test('a new profile gets exactly the page state of another, and keeps it', async () => {
  const { backup, run, checkpoint, seen } = setUp();
  expect(await run('inspect')).toMatchObject({ status: 0, report: { keys: 0, matches: false, addedKeys: [] } });
  expect([fs.readFileSync(backup, 'utf8'), fs.existsSync(checkpoint)]).toEqual(['{}', false]);

  // Of the same with its keys in order.
  const sha256 = '699ea2047ac7ead806d55905520da28cd6616ee2be77920f5f7f4e36bcaf2457';
  const whole = { keys: 3, matches: true, changedKeys: [], addedKeys: [], sha256 };
  expect(await run('import')).toMatchObject({ status: 0, report: whole });
  const before = seen();
  expect(before[0]).toBe(`{"format":1,"state":${SOURCE}}`);
  expect(fs.statSync(checkpoint).mode & 0o777).toBe(0o600);

  for (const mode of ['verify', 'import']) expect(await run(mode)).toMatchObject({ status: 0, report: whole });
  // "zeta" has another value and "more" is absent from the profile; both count as changed, in the
  // order of the source.
  const other = '{"zeta":"other","more":"x"}';
  expect(await run('verify', other)).toMatchObject({ report: { matches: false, changedKeys: ['zeta', 'more'] } });
  expect(await run('import', other)).toMatchObject({
    status: 1,
    stderr: expect.stringContaining('checkpoint differs'),
  });
  // The backup is still that of the empty profile: a repeated import does not overwrite it with
  // the imported state.
  expect([seen(), fs.readFileSync(backup, 'utf8')]).toEqual([before, '{}']);
});

test('what a desktop left goes to the backup first, and nothing is taken from under one that runs', async () => {
  const { profile, backup, run, checkpoint } = setUp();
  fs.mkdirSync(profile, { mode: 0o700 });
  fs.writeFileSync(join(profile, 'page-storage.log'), lineOfChange(['draft', 'at the desk']));
  const release = await takeLock({ fs, clock: systemClock }, profile, { welcomes: () => true, onSecondLaunch() {} });
  // The refusal has to come before the first write, so neither the backup nor the checkpoint may
  // exist yet.
  expect(await run('import')).toMatchObject({ status: 1, stderr: expect.stringContaining('end it first') });
  expect([fs.existsSync(backup), fs.existsSync(checkpoint)]).toEqual([false, false]);
  release?.();
  // This matches only because the import moves the desktop's log away; left in place, it would
  // still be read instead of the checkpoint.
  expect(await run('import')).toMatchObject({ status: 0, report: { matches: true } });
  expect(fs.readFileSync(backup, 'utf8')).toBe('{"draft":"at the desk"}');
});
