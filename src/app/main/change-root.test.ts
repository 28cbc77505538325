/*
 * Checks changeDataRoot through the fake dialogs: the wording of its question, and that choosing
 * the present root again leaves the application running. Running turns are registered in a module
 * shared by the tests, so a test must remove its own.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { put } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { registerRun, removeRun } from '../../agents/main/running-turns.ts';
import { changeDataRoot } from './change-root.ts';

const PORTS = { root: { ensureGlobalSkills: vi.fn(), rebasa: vi.fn(), chooseLocalRoot: vi.fn() } };

test('the question for another data root says what ends with it, and where the work of now stays', async () => {
  const context = testContext();
  useRoot(context);
  // Runs the whole change and returns the message of the latest folder question, so each call
  // shows the state of that moment.
  async function told() {
    await changeDataRoot(context, PORTS);
    return context.shell.dialogs.pickFolder.mock.lastCall?.[0].message;
  }
  const restarts = 'se reinicia con la carpeta que elijas';
  expect(await told()).toContain(`${restarts}. `);
  expect(await told()).toContain(`se quedan en ${context.world.root}:`);
  registerRun('turn', { kill() {} });
  // Cleans up even if an expectation fails; a turn left behind would alter the question in later
  // tests.
  onTestFinished(() => removeRun('turn'));
  expect(await told()).toContain(`${restarts} y detiene a los agentes que están trabajando.`);
});

test.each([
  ['in use', '.'],
  ['around it', '..'],
])('the choice begins at the folder in use, and taking the one %s restarts nothing', async (_name, step) => {
  const context = testContext();
  useRoot(context);
  put(context.world.root, { '.zuv/root-id': 'mine' });
  const { dialogs, lifecycle } = context.shell;
  // Answers relative to the folder offered: from '/a/b', the step '.' gives '/a/b' and '..' gives
  // '/a'.
  dialogs.pickFolder.mockImplementation(async ({ defaultPath = '' }) => join(defaultPath, step));
  await changeDataRoot(context, PORTS);
  expect(dialogs.pickFolder.mock.lastCall?.[0].defaultPath).toBe(context.world.root);
  // A refused folder would not quit either, but it would show an error, so both checks are needed.
  expect(dialogs.error).not.toHaveBeenCalled();
  expect(lifecycle.quit).not.toHaveBeenCalled();
});
