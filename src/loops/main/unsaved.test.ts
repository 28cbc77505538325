import { readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { systemError, watchedFs } from '../../../test/faults.ts';
import { fileOf, openLoopFolders } from '../../../test/loop-folders.ts';
import { storedLoop } from '../../../test/loops.ts';
import { keepUnsaved, type LoopWork, register } from './index.ts';

test('a quit tries again to save what a full disk has refused, and tells whether it would be lost', async () => {
  const { world } = openLoopFolders();
  const file = fileOf(null);
  let isFull = true;
  const fs = watchedFs(({ path }) => {
    if (isFull && path.startsWith(file)) throw systemError('ENOSPC');
  });
  const context = testContext({ world, services: { fs } });
  register({ ...context, agents: {}, accounts: {} } as typeof context & LoopWork);
  expect(await keepUnsaved()).toBe(true);
  await context.invoke('loops:load', []);
  expect(await context.invoke('loops:save', { loops: [storedLoop()], folders: [] })).toMatchObject({ ok: false });
  expect(await keepUnsaved()).toBe(false);
  isFull = false;
  expect(await keepUnsaved()).toBe(true);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual([storedLoop()]);
});

test('a page that ends while it loads takes no loop that it has not heard of', async () => {
  const { world } = openLoopFolders();
  const file = fileOf(null);
  const context = testContext({ world });
  register({ ...context, agents: {}, accounts: {} } as typeof context & LoopWork);
  const save = (id: string) => context.invoke('loops:save', { loops: [storedLoop({ id })], folders: [] });
  await context.invoke('loops:load', []);
  await save('a');

  const theirs = JSON.stringify([storedLoop({ id: 'theirs' })]);
  writeFileSync(file, theirs);
  const [, ended] = await Promise.all([context.invoke('loops:load', []), save('b')]);
  expect([ended, readFileSync(file, 'utf8')]).toMatchObject([{ unread: [null] }, theirs]);
  await context.invoke('loops:load', []);
  expect(await save('b')).toEqual({ ok: true });
});
