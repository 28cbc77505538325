import { expect, test } from 'vitest';
import { startClaudeDriver } from '../../../../test/claude-driver.ts';
import { put } from '../../../../test/files.ts';
import type { Version } from './choice.ts';

test.each([true, false])('a run takes up its folder’s settings, or the page hears why not: %s', async (mayRun) => {
  const { context, run, lastRun } = await startClaudeDriver();
  Object.assign(context.known, { mayRunSettings: () => mayRun });
  await run('reply').result;
  const isTold = context.window.send.mock.calls.some(([channel]) => channel === 'ws:kept-out');
  expect([lastRun().args.includes('--setting-sources'), isTold]).toEqual([!mayRun, !mayRun]);
});

test.each<[what: string, version: Version, own: string, isRefused: boolean]>([
  ['refuses what reaches its folder meanwhile', [2, 1, 48], '{}', true],
  ['takes up nothing of it where the CLI would drop the key guard, too', [2, 1, 40], '{}', false],
  ['takes up nothing of it where the user has switched hooks off', [2, 1, 358], '{"disableAllHooks":true}', false],
])('a run in a folder that brought nothing %s', async (_what, version, own, isRefused) => {
  const { context, ports, world, run, lastRun } = await startClaudeDriver();
  Object.assign(context.known, { mayRunArrivals: () => false });
  ports.choice.versionDeClaude = async () => version;
  put(world.home, { '.claude/settings.json': own });
  await run('reply').result;
  const { args } = lastRun();
  const settings = args[args.indexOf('--settings') + 1];
  expect([settings?.includes('ConfigChange'), args.includes('--setting-sources')]).toEqual([isRefused, !isRefused]);
  expect(context.window.send).not.toHaveBeenCalledWith('ws:kept-out');
});
