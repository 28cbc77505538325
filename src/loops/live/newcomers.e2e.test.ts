// A downloaded project in the whole application.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { rewriteLayout, setDesk, storedWorkspaces } from '../../../test/desk.ts';
import { put } from '../../../test/files.ts';
import { storedLoop } from '../../../test/loops.ts';
import { createWorld } from '../../../test/world.ts';
import { MINUTE } from '../../base/durations.ts';

// The project `tienda` is on the desk from the start and serves as the control: its loop runs
// without a question. `bajado` joins between two starts, and has to wait.
test('the commands of a project that joins run once the user has said yes', async () => {
  const world = setDesk(createWorld(), { tienda: [] });
  // The gate leaves a file `ran` beside the project, so the returned check tells from outside the
  // application whether the command has run. It looks anew at each call, and can be polled.
  const bringLoop = (name: string) => {
    const folder = join(world.root, name);
    const loop = storedLoop({ id: name, name, gate: 'touch ran; exit 1', folder });
    put(folder, { '.zuv/loops.json': JSON.stringify([loop]) });
    return () => existsSync(join(folder, 'ran'));
  };
  const hasOldOneRun = bringLoop('tienda');
  const first = await startApp({ world });
  await expect.poll(hasOldOneRun).toBe(true);
  // The exit may cut off the very call that asks for it, hence the empty `catch`. The layout is
  // written below once this process has ended.
  await first.main(({ context }) => context.shell.lifecycle.exit(0)).catch(() => {});
  await first.exitCode;

  const hasRun = bringLoop('bajado');
  // Markup and a character that turns the direction of text: the expected line shows the markup as
  // plain text, and leaves the character out.
  const hook = { type: 'command', command: '<img src=x onerror=alert()>\u202e' };
  const settings = { hooks: { SessionStart: [{ hooks: [hook] }] } };
  put(join(world.root, 'bajado'), { '.claude/settings.json': JSON.stringify(settings) });
  rewriteLayout(world, [
    ...storedWorkspaces(world),
    { id: 'bajado', name: 'bajado', folder: join(world.root, 'bajado'), panels: [] },
  ]);
  const { page } = await startApp({ world });
  const question = page.locator('#confirmNames li');
  const lines = ['bajado', 'Un bucle activo', 'Comando: <img src=x onerror=alert()>'];
  await expect.poll(async () => (await question.innerText()).split('\n')).toEqual(lines);
  await page.keyboard.press('Escape');
  await page.locator('#toast', { hasText: 'al volver a abrir' }).waitFor();
  // Installed before the reload, so that the page starts on a clock which the test can move.
  await page.clock.install();
  await page.reload();
  // A click may be on its way, and would answer what it has not read.
  for (let at = 1; at <= 10; at++) {
    // The pointer moves on from x = 9 to x = 90, one step a second, and the question stays hidden.
    // It appears in the minute after the last step.
    await page.mouse.move(9 * at, 300);
    await page.clock.runFor(1000);
  }
  expect(await question.isVisible()).toBe(false);
  await page.clock.runFor(MINUTE);
  await question.waitFor();
  expect(hasRun()).toBe(false);
  await page.click('#confirmYes');
  await page.clock.fastForward(MINUTE);
  await expect.poll(hasRun).toBe(true);
});
