import { readdirSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import { expect, it } from 'vitest';
import { hang, startClaudeDriver } from '../../../../test/claude-driver.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { turnsFolder } from '../../../accounts/main/turn-scope.ts';

it('lie in a private file of each run, which ends with it', async () => {
  const t = await startClaudeDriver();
  const folder = turnsFolder(t.context.profile);
  const runs = ['fr', 'es'].map((langOv) => t.run([hang], { langOv }));
  const told = () => t.world.claude.runs('turn').flatMap(({ rules = '' }) => rules);
  await expect.poll(() => told().sort()).toEqual(['System es', 'System fr']);
  const modes = [folder, ...readdirSync(folder).map((name) => `${folder}/${name}`)].map((path) => statSync(path).mode);
  expect(modes.map((mode) => (mode & 0o777).toString(8))).toEqual(['700', '600', '600']);
  for (const { pid } of t.ports.processes.liveProcs) process.kill(pid ?? 0, 'SIGKILL');
  await Promise.all(runs.map(({ failure }) => failure));
  expect(readdirSync(folder)).toEqual([]);
  await t.expectNothingLeft();
});

it('head the prompt while the disk is full', async () => {
  const t = await startClaudeDriver();
  t.context.services.fs = watchedFs(({ name, path, tear }) => {
    if (name !== 'writeFile' || !basename(path).startsWith('instrucciones-')) return;
    tear?.();
    throw systemError('ENOSPC');
  });
  const { result, reqId } = t.run('reply', { langOv: 'es' });
  expect(await result).toMatchObject({ text: 'Done.' });
  expect(t.lastRun().stdin).toMatch(new RegExp(`^System es\n\nHello ${reqId}`));
  expect(readdirSync(turnsFolder(t.context.profile))).toEqual([]);
});
