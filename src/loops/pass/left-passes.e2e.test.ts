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
import { NOTA_REINICIO } from '../../agents/main/continuation/notes.ts';

// Both halves share one world, so the second start finds the loops file, the session and the list
// of runs that the first one left.
test('a pass outlives its page, a quit tells that it was cut, and the next start goes on with it', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  const file = join(world.root, '.zuv/loops.json');
  const loops = () => JSON.parse(readFileSync(file, 'utf8'));
  writeFileSync(file, JSON.stringify([storedLoop({ agentPlan: { workers: 1, reviewers: 1, why: '' } })]));
  // The hang keeps the turn open, so the pass is still under way at the reload and at the quit.
  world.claude.script([{ do: 'run', command: 'echo "Correo a Ana"', meanwhile: [{ do: 'hang' }] }]);
  const app = await startApp({ world });
  const runs = () => world.claude.runs('turn');
  // The last check compares sessions, so the first run must have one before anything is cut.
  await expect.poll(() => runs()[0]?.session).toBeTruthy();
  await app.page.reload();
  await app.page.click('#tbLoops');
  await app.page.click('.loop-name');
  await app.page.getByText('en marcha…').first().waitFor();
  // A pass writes its run when it ends. No run in the file and a live process together show that
  // the reload ended nothing.
  expect(loops()[0]?.runs).toBeUndefined();
  expect(runs().map(({ pid }) => isRunning(pid))).toEqual([true]);

  await app.control.choose('Telvano', 'Salir de Telvano');
  await app.exitCode;
  expect(runs().map(({ pid }) => isRunning(pid))).toEqual([false]);
  expect(loops()).toMatchObject([{ runs: [{ state: 'interrumpida' }] }]);

  // The first answer is for the resumed work, the second for the one reviewer in the stored plan.
  world.claude.script([{ do: 'say', text: 'Correo mandado.' }], [{ do: 'say', text: 'VEREDICTO: BIEN' }]);
  await startApp({ world });
  await expect.poll(() => loops()[0]?.runs?.[0]?.state).toBe('ok');
  const [cut, resumed] = runs();
  // Same session, and the restart note alone on its input: the task is not told again.
  expect([resumed?.session, resumed?.stdin.trim()]).toEqual([cut?.session, NOTA_REINICIO]);
});
