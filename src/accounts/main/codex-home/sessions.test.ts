/*
 * Links the `sessions` folder of turn homes to account folders and prunes old files there, then
 * checks the trees left on disk. Each test calls `start` for its own context and state, whose file
 * operations pass through the spy `see`, which counts them or makes them fail. Ages are measured
 * against the context's clock.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../../test/faults.ts';
import { put, treeOf } from '../../../../test/files.ts';
import { HOUR } from '../../../base/durations.ts';
import { codexSesionesDir } from '../cli-homes.ts';
import { turnsFolder } from '../turn-scope.ts';
import { createCodexSessions } from './sessions.ts';

function start() {
  const see = vi.fn<(operation: FileOperation) => void>();
  const context = testContext({ services: { fs: watchedFs(see) } });
  const kept = codexSesionesDir(context.profile);
  const homeOf = (turn: string) => `${turnsFolder(context.profile)}/${turn}/codex`;
  // Sets the times of a link itself, not of its target, so `1/link` does count as old and stays
  // only because it is no plain file.
  function age(name: string, hours: number): void {
    const time = new Date(context.clock.now() - hours * HOUR);
    fs.lutimesSync(join(kept, name), time, time);
  }
  return { ...context, ...createCodexSessions(context), see, kept, homeOf, age };
}

test("threads outlive their turn's folder, and follow the account", () => {
  const { enlazaSesionesCodex, homeOf, kept } = start();
  expect(enlazaSesionesCodex(homeOf('a'), 7)).toBe(true);
  expect(enlazaSesionesCodex(homeOf('a'), '7')).toBe(true);
  put(homeOf('a'), { 'sessions/thread.jsonl': 'said' });
  // Removes the link but not its target, where the thread was really written.
  fs.rmSync(homeOf('a'), { recursive: true });

  enlazaSesionesCodex(homeOf('b'), 7);
  expect(fs.readdirSync(join(homeOf('b'), 'sessions'))).toEqual(['thread.jsonl']);
  expect(enlazaSesionesCodex(homeOf('b'), 8)).toBe(true);
  expect(treeOf(homeOf('b'))).toEqual({ sessions: `-> ${join(kept, '8')}` });
  expect(treeOf(kept)).toEqual({ '7/thread.jsonl': 'said' });
  expect(fs.statSync(join(kept, '8')).mode & 0o777).toBe(0o700);
});

// Thirteen digits are one too many, and `undefined` becomes a text without digits. `real` already
// has a true `sessions` folder, which must not be replaced.
test.each([
  ['a', '7a'],
  ['a', '../7'],
  ['a', '1234567890123'],
  ['a', undefined],
  ['..', 7],
  ['../turnos-2', 7],
  ['real', 7],
  ['file', 7],
])('the turn %s with the account %s gets no link', (turn, account) => {
  const { enlazaSesionesCodex, homeOf, profile } = start();
  put(turnsFolder(profile), { 'real/codex/sessions/thread.jsonl': 'said', file: '' });
  const before = treeOf(profile);
  expect(enlazaSesionesCodex(homeOf(turn), account)).toBe(false);
  // For `real` the account's folder is made before the refusal, but `treeOf` lists no empty
  // folders.
  expect(treeOf(profile)).toEqual(before);
});

test('pruning takes old files only, follows no link, and goes on past a failure', async () => {
  const { podaSesionesCodex, see, kept, age } = start();
  // Nothing has been kept yet, and a missing folder must not make this reject.
  await podaSesionesCodex();
  const staying = { '1/closed/old': '', '1/stuck': '', '1/young': '', '1/link': '-> ../../outside' };
  put(kept, { ...staying, '1/old': '', '2/day/old': '', '../outside/old': '' });
  // 49 and 47 hours lie on either side of the default of 48.
  for (const name of [...Object.keys(staying), '1/old', '2/day/old', '2/day', '../outside/old']) age(name, 49);
  age('1/young', 47);
  see.mockImplementation(({ path }) => {
    if (/(closed|stuck)$/.test(path)) throw systemError('EACCES');
  });
  await podaSesionesCodex();
  expect(treeOf(kept)).toEqual(staying);
  // `2/day` is empty by now, so the tree above cannot show that it stayed.
  expect(['2/day', '../outside/old'].map((name) => fs.existsSync(join(kept, name)))).toEqual([true, true]);
});

test('a new link starts a pruning at most once an hour', async () => {
  const { enlazaSesionesCodex, homeOf, see, kept, clock } = start();
  const passes = () => see.mock.calls.filter(([{ name, path }]) => name === 'readdir' && path === kept).length;
  enlazaSesionesCodex(homeOf('a'), 7);
  await clock.advance(HOUR);
  enlazaSesionesCodex(homeOf('b'), 7);
  // Exactly one hour is not yet more than the pause; one millisecond later it is.
  expect(passes()).toBe(1);
  await clock.advance(1);
  enlazaSesionesCodex(homeOf('c'), 7);
  expect(passes()).toBe(2);
});
