import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { createWorld } from '../../../test/world.ts';
import { createKnown, type RootPorts, register, resolveDataRoot } from './index.ts';

/** Starts the application, and answers whether what is unfinished goes on by itself. */
async function start(world = createWorld()) {
  const context = testContext({ world });
  const ports = { ensureGlobalSkills() {}, rebasa: () => ({ ok: true }) } as Partial<RootPorts> as RootPorts;
  await resolveDataRoot(context, ports, {});
  const known = createKnown(context);
  register({ ...context, known }, ports);
  known.meet([]);
  await context.clock.advance(0);
  return { ...context, goesOn: known.isRootKnown(), quit: () => context.shell.emit('will-quit') };
}

test('what was unfinished in a backup waits when that has taken the place of the data root, and else it goes on', async () => {
  const first = await start();
  const { root, folder } = first.world;
  const backup = join(folder, 'backup');
  fs.cpSync(root, backup, { recursive: true });
  first.quit();
  // A crash is no restore.
  expect([(await start(first.world)).goesOn, (await start(first.world)).goesOn]).toEqual([true, true]);

  fs.rmSync(root, { recursive: true });
  fs.cpSync(backup, root, { recursive: true });
  expect((await start(first.world)).goesOn).toBe(false);
  expect((await start(first.world)).goesOn).toBe(false);
});
