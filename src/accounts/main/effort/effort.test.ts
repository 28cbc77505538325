import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { watchedFs } from '../../../../test/faults.ts';
import { put } from '../../../../test/files.ts';
import { writeFileWhole } from '../../../base/main/write.ts';
import { waits } from '../../waits.ts';
import { cliPaths, loadCliPaths } from '../cli-paths.ts';
import { createEffort } from './index.ts';

function start() {
  const operations: string[] = [];
  const context = testContext({ services: { fs: watchedFs(({ name }) => void operations.push(name)) } });
  const effort = createEffort(context);
  const file = join(context.profile, 'root/data/mac3/esfuerzo.json');
  const save = (level: unknown) => writeFileWhole(fs, file, JSON.stringify({ level }));
  const told: string[] = [];
  effort.alCambiarEsfuerzo((level) => told.push(level));
  return { context, effort, file, save, told, operations };
}

test('the level follows the file, which is read only when it has changed', () => {
  const { effort, file, save, told, operations } = start();
  expect(effort.esfuerzoDe('claude')).toBe('high');
  save('max');
  expect(effort.esfuerzoDe('codex', 'gpt-5.5')).toBe('xhigh');
  operations.length = 0;
  expect(effort.esfuerzoDe('grok')).toBe('max');
  expect(operations).toEqual(['lstat']);
  save('max');
  effort.esfuerzoDe('grok');
  fs.rmSync(file);
  expect(effort.esfuerzoDe('grok')).toBe('high');
  expect(told).toEqual(['max', 'high']);
});

test.each<[string, (file: string) => unknown]>([
  ['another letter case', (file) => fs.writeFileSync(file, '{"level":"Low"}')],
  ['broken JSON', (file) => fs.writeFileSync(file, '{"level":"low"')],
  ['a file over 4096 bytes', (file) => fs.writeFileSync(file, '{"level":"low"}'.padEnd(4097))],
  ['a link', (file) => put(dirname(file), { real: '{"level":"low"}', 'esfuerzo.json': '-> real' })],
  ['a FIFO', (file) => execFileSync('mkfifo', [file])],
])('%s gives the fixed level', (_case, make) => {
  const { effort, file, save } = start();
  save('low');
  expect(effort.esfuerzoDe('claude')).toBe('low');
  fs.rmSync(file);
  make(file);
  expect(effort.esfuerzoDe('claude')).toBe('high');
});

test('listeners are never re-entered, survive each other and end on the newest level', () => {
  const { effort, save, told } = start();
  effort.alCambiarEsfuerzo((level) => {
    if (level === 'low') {
      save('max');
      effort.esfuerzoDe('claude');
      told.push('left');
    }
    throw new Error('broken listener');
  });
  effort.alCambiarEsfuerzo((level) => told.push(`last ${level}`));
  save('low');
  expect(effort.esfuerzoDe('claude')).toBe('max');
  expect(told).toEqual(['low', 'left', 'last max', 'max', 'last max']);
});

test("an inherited file is never followed, and the agents' environment names none", async () => {
  const { context, effort, file } = start();
  const { env } = context.services;
  put(context.world.home, { 'other.json': '{"level":"low"}' });
  env.QOR_MAC3_ESFUERZO_FILE = join(context.world.home, 'other.json');
  expect(effort.esfuerzoDe('claude')).toBe('low');

  await loadCliPaths(context);
  onTestFinished(effort.watchEffortFile());
  expect(effort.esfuerzoDe('claude')).toBe('high');
  expect(env.QOR_MAC3_ESFUERZO_FILE).toBe(file);
  expect(cliPaths.CLAUDE_ENV).not.toHaveProperty('QOR_MAC3_ESFUERZO_FILE');
});

test('the watch notices a saved level without any turn asking', async () => {
  const { context, effort, file, save, told } = start();
  onTestFinished(effort.watchEffortFile());
  expect(fs.statSync(dirname(file)).mode & 0o777).toBe(0o700);
  save('low');
  await vi.waitFor(async () => {
    await context.clock.advance(waits.effortFileQuiet);
    expect(told).toEqual(['low']);
  }, 10_000);
});

test('a folder that cannot be watched is logged, and turns still get a level', () => {
  const { context, effort } = start();
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  put(context.profile, { root: 'a file' });
  effort.watchEffortFile()();
  expect(log.mock.calls).toEqual([['[esfuerzo] sin vigilancia del fichero: ENOTDIR']]);
  expect(effort.esfuerzoDe('claude')).toBe('high');
});
