// What becomes of a pass when its page, or the whole application, ends under it.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { answered } from '../../../test/at-desk.ts';
import { setDesk } from '../../../test/desk.ts';
import { storedLoop } from '../../../test/loops.ts';
import { isRunning } from '../../../test/processes.ts';
import { createWorld } from '../../../test/world.ts';

test('a new page begins the pass anew without the agents of the last one, and a quit tells that it was cut', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  const file = join(world.root, '.zuv/loops.json');
  writeFileSync(file, JSON.stringify([storedLoop({ agentPlan: { workers: 1, reviewers: 1, why: '' } })]));
  world.claude.always([{ do: 'hang' }]);
  const app = await startApp({ world });
  const runs = () => world.claude.runs('turn');
  await expect.poll(runs).toHaveLength(1);
  await app.page.reload();
  await expect.poll(runs).toHaveLength(2);
  await expect.poll(() => runs().map(({ pid }) => isRunning(pid))).toEqual([false, true]);

  await app.control.choose('Telvano', 'Salir de Telvano');
  await app.exitCode;
  expect(runs().map(({ pid }) => isRunning(pid))).toEqual([false, false]);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject([{ runs: [{ state: 'interrumpida' }] }]);
});
