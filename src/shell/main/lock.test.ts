import { spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createWorld } from '../../../test/world.ts';
import { systemClock } from '../../base/clock.ts';
import { takeLock } from './lock.ts';

async function launch(profile: string) {
  const onSecondLaunch = vi.fn();
  const release = await takeLock({ fs, clock: systemClock }, profile, { welcomes: () => true, onSecondLaunch });
  onTestFinished(() => release?.());
  return { release, onSecondLaunch };
}

function leaveDeadSocket(folder: string): void {
  fs.mkdirSync(folder, { recursive: true });
  const script = "net.createServer().listen('dead', () => process.kill(process.pid, 'SIGKILL'))";
  spawnSync(process.execPath, ['-e', script], { cwd: folder });
  expect(fs.readdirSync(folder)).toEqual(['dead']);
}

test.each([
  ['a short path', 'p'],
  ['a path too long for a socket', 'long'.repeat(50)],
])('of launches at once over a stale lock, one wins and hears of the others: %s', async (_, name) => {
  const profile = join(createWorld().home, name);
  leaveDeadSocket(join(profile, 'instance'));
  const launches = await Promise.all(Array.from({ length: 6 }, () => launch(profile)));
  const winners = launches.filter(({ release }) => release);
  expect(winners).toHaveLength(1);
  expect(winners[0]?.onSecondLaunch).toHaveBeenCalledTimes(5);
  expect(fs.readdirSync(profile)).toEqual(['instance']);
  expect(fs.statSync(join(profile, 'instance')).mode & 0o077).toBe(0);

  winners[0]?.release?.();
  expect((await launch(profile)).release).toBeDefined();
});
