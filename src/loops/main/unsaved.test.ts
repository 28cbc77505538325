import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { systemError, watchedFs } from '../../../test/faults.ts';
import { storedLoop } from '../../../test/loops.ts';
import { useRoot } from '../../../test/profile.ts';
import { createWorld } from '../../../test/world.ts';
import { keepUnsaved, type LoopWork, register } from './index.ts';

test('a quit tries again to save what a full disk has refused, and tells whether it would be lost', async () => {
  const world = createWorld();
  useRoot({ world });
  const file = join(world.root, '.zuv/loops.json');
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
