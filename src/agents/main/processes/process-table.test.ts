/*
 * Checks how the process table finds marked processes and decides which are in use. The Linux test
 * starts real processes and reads them through `/proc`. The macOS test feeds a fixed listing
 * through the parser, so it needs neither a Mac nor its `ps`.
 */
import { spawn } from 'node:child_process';
import { expect, onTestFinished, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import type { Services } from '../../../base/main/services.ts';
import { processTable } from './process-table.ts';

test('on Linux a marked process is in use when it has a terminal, and not for its marked parent alone', async () => {
  const env = { PATH: process.env.PATH, ZUV_RUN: '4f0a' };
  // `script` gives the command a new terminal but, being detached, has none itself. Both inherit
  // the mark from `env`, so the terminal alone tells the two rows apart.
  const child = spawn('script', ['-qc', 'exec sleep 600', '/dev/null'], {
    env,
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  onTestFinished(() => void child.kill());
  const { services } = testContext();
  const marked = async () => (await processTable(services)).filter(({ mark }) => mark === '4f0a');
  // Polled because the inner process appears a little after `spawn` returns. The list must match
  // in length too, so a third marked process would fail it.
  await expect.poll(marked).toMatchObject([
    { pid: child.pid, inUse: false },
    { parent: child.pid, inUse: true },
  ]);
});

test('on macOS ids, groups and marks come from `ps`, which prints the environment behind the command', async () => {
  // 812 has a mark but no terminal, so it is not in use. 900 has a terminal, but `MY_ZUV_RUN` is
  // another variable: the name must follow a space, a NUL or the start. 901 has no terminal and
  // counts as in use for its path inside an app bundle.
  const printed = `    1     0     1 ??       /sbin/launchd
  812     1   812 ??       /opt/bin/claude -p ZUV_RUN=4f0a HOME=/Users/ana
99813   812   812 ttys003  node server.js HOME=/Users/ana ZUV_RUN=4f0a
  900     1   900 ttys001  grep MY_ZUV_RUN=4f0a
  901     1   901 ??       /Applications/Notes.app/Contents/MacOS/Notes ZUV_RUN=4f0a
`;
  // Ignores the arguments meant for `ps` and prints the listing unchanged.
  const ps = () => spawn('printf', ['%s', printed]);
  const { services } = testContext({ services: { platform: 'darwin', spawn: ps as unknown as Services['spawn'] } });
  expect(await processTable(services)).toEqual([
    { pid: 1, parent: 0, group: 1, started: '', mark: '', inUse: false },
    { pid: 812, parent: 1, group: 812, started: '', mark: '4f0a', inUse: false },
    { pid: 99813, parent: 812, group: 812, started: '', mark: '4f0a', inUse: true },
    { pid: 900, parent: 1, group: 900, started: '', mark: '', inUse: false },
    { pid: 901, parent: 1, group: 901, started: '', mark: '4f0a', inUse: true },
  ]);
});
