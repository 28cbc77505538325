// What the user sees of the application's death, and of a chat's: everything, once.
import { expect, test } from 'vitest';
import { type App, startApp } from '../../test/app.ts';
import { atDesk, choose, onDisk, onScreen, write, written } from '../../test/at-desk.ts';
import { chatFile } from '../../test/conversations.ts';
import { isRunning } from '../../test/processes.ts';
import type { Run } from '../../test/standins/index.ts';
import { attempt } from '../base/answer.ts';

const BEFORE = ['pregunta a', 'respuesta a'];

/** Signal 9 for the application and its agents. */
async function killAll({ page, world, kill }: App): Promise<App> {
  await written(page);
  await kill();
  const left = ({ pid }: Run) => isRunning(pid);
  // A negative pid signals the whole process group, so commands an agent has started die with it.
  // An agent can end between the filter and the signal, and then `process.kill` throws, hence
  // `attempt`.
  for (const { pid } of world.claude.runs('turn').filter(left)) attempt(() => process.kill(-pid, 'SIGKILL'));
  // The new application runs on the same world. Callers must replace their old handle, whose page
  // is dead.
  return startApp({ world });
}

test('whatever moment a kill finds, the chat ends with one answer to each message, in order', async () => {
  let app: App = await atDesk({ uno: ['a'] });
  const { world } = app;
  // Reads `app` at each call, so it follows the reassignment after every kill. `nth` counts from
  // zero.
  const shown = (text: string, nth = 0) => app.page.locator('.msg').getByText(text, { exact: true }).nth(nth).waitFor();

  await write(app.page, 0, 'uno');
  await shown('uno');
  app = await killAll(app);
  await shown('Done.');

  // The agent acts and then never ends, so the kill surely finds a turn that has done something
  // but has not answered.
  world.claude.script([{ do: 'run', command: 'npm publish' }, { do: 'hang' }]);
  await write(app.page, 0, 'dos');
  await app.page.getByText('Running: npm publish').waitFor();
  for (const text of ['tres', 'cuatro']) await write(app.page, 0, text);
  await app.page.getByText('en cola').nth(1).waitFor();
  app = await killAll(app);
  // Index 2 is the third 'Done.', the answer to 'tres'. 'cuatro' may still be unanswered when the
  // next kill comes.
  await shown('Done.', 2);

  app = await killAll(app);
  const answered = ['uno', 'dos', 'tres', 'cuatro'].flatMap((text) => [text, 'Done.']);
  await expect.poll(() => onScreen(app.page)).toEqual([[...BEFORE, ...answered]]);
  // The disk may also hold texts that begin with '[' and that the screen does not show; they are
  // left out before comparing.
  await expect
    .poll(() => onDisk(world, 'a')?.filter((text) => !text.startsWith('[')))
    .toEqual([...BEFORE, ...answered]);
});

test('a chat that is deleted while it works takes its agent and its queue along', async () => {
  const { page, world, holdNextTurn, gatedRun } = await atDesk({ uno: ['a', 'b'] });
  holdNextTurn();
  await write(page, 0, 'Trabaja');
  const agent = await gatedRun();
  await write(page, 0, 'Después');
  await page.getByText('en cola').waitFor();
  await choose(page, 0, 'Eliminar chat');
  await page.click('#confirmYes');
  await expect.poll(() => isRunning(agent)).toBe(false);
  // Opened only once the agent is gone, so the open gate cannot be what ended it.
  world.claude.open('work');
  // A later turn finds its slot free, and comes after whatever the deleted chat might still have stored.
  await write(page, 0, 'Hola');
  await expect.poll(() => onDisk(world, 'b')?.slice(2)).toEqual(['Hola', 'Done.']);
  expect(
    chatFile(world)
      .chats()
      .map(({ id }) => id),
  ).not.toContain('a');
  expect(await page.evaluate(() => localStorage.getItem('panelQueues'))).not.toContain('Después');
  // The held turn and 'Hola' make two. A third run would mean that the queued 'Después' had
  // outlived its chat.
  expect(world.claude.runs('turn')).toHaveLength(2);
});
