/*
 * Checks that keepOthersOut tightens the umask of this process where the session is open to
 * everybody, while a started program still gets the session's own.
 */
import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { keepOthersOut } from './umask.ts';

test.each([
  ['lets everybody write', 0o000, 0o022],
  ['lets a team write', 0o002, 0o002],
  ['is strict', 0o077, 0o077],
])('a session that %s', async (_, ofSession, own) => {
  const before = process.umask(ofSession);
  // The umask belongs to the whole process, so later tests would inherit it.
  onTestFinished(() => void process.umask(before));
  const child = keepOthersOut(spawn)('/bin/sh', ['-c', 'umask'], { stdio: ['ignore', 'pipe', 'ignore'] });
  expect(process.umask()).toBe(own);
  expect(Number.parseInt(await text(child.stdout), 8)).toBe(ofSession);
});
