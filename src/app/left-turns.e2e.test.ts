// What becomes of working agents when their page, or the whole application, ends under them.
import { expect, test } from 'vitest';
import { MODELS } from '../../test/agent-work.ts';
import { type App, startApp } from '../../test/app.ts';
import { answered, atDesk, onDisk, onScreen, write, written } from '../../test/at-desk.ts';
import { setDesk } from '../../test/desk.ts';
import { isRunning } from '../../test/processes.ts';
import { errorLog } from '../../test/profile.ts';
import { startAccountsService } from '../../test/standins/accounts.ts';
import { createWorld } from '../../test/world.ts';
import { NOTA_REINICIO } from '../agents/main/continuation/notes.ts';

const BEFORE = ['pregunta a', 'respuesta a'];

const chatIsOpen = ({ page }: Pick<App, 'page'>) =>
  page.waitForFunction(() => window.zuv?.chatState.panels.some(({ convId }) => convId === 'a'));

async function reload(app: App): Promise<void> {
  await app.page.reload();
  await chatIsOpen(app);
}

test('a page that was reloaded or has crashed finds its agent at work, or its answer', async () => {
  const app = await atDesk(
    { uno: ['a'] },
    { before: ({ waits }) => Object.assign(waits.app, { afterProcessLoss: 50 }) },
  );
  const { page, world } = app;
  const runs = () => world.claude.runs('turn');

  /** Answers the id of its process, which works until the gate of that name is opened. */
  async function begin(text: string): Promise<number> {
    world.claude.script([
      { do: 'read', path: 'notes.md' },
      { do: 'gate', name: text },
      { do: 'say', text: 'Listo.' },
    ]);
    await write(page, 0, text);
    await expect.poll(() => runs().at(-1)?.waitingAt).toBe(text);
    return runs().at(-1)?.pid ?? 0;
  }

  await begin('primera');
  await reload(app);
  await page.getByText('Reading notes.md').waitFor();
  await write(page, 0, 'segunda');
  await page.getByText('en cola').waitFor();
  expect(runs()).toHaveLength(1);
  world.claude.open('primera');
  const answers = [...BEFORE, 'primera', 'Listo.', 'segunda', 'Done.'];
  await expect.poll(() => onScreen(page)).toEqual([answers]);

  const stopped = await begin('tercera');
  await reload(app);
  await page.getByRole('button', { name: 'Detener' }).click();
  await page.getByText('⚠ Interrumpido').waitFor();
  await expect.poll(() => isRunning(stopped)).toBe(false);

  const unseen = await begin('cuarta');
  await app.main(({ context }) => context.mainWin()?.crash());
  world.claude.open('cuarta');
  await expect.poll(() => isRunning(unseen)).toBe(false);
  const next = { ...app, page: await app.openPage() };
  await chatIsOpen(next);
  await expect.poll(async () => (await onScreen(next.page))[0]?.slice(-2)).toEqual(['cuarta', 'Listo.']);
  await expect.poll(() => onDisk(world, 'a')?.at(-1)).toBe('Listo.');
  await expect.poll(() => next.page.evaluate(() => window.api.leftTurns())).toEqual([]);
  expect(runs()).toHaveLength(4);
  expect(errorLog(world).filter((line) => !/render/.test(line))).toEqual([]);
});

const TOLD = expect.stringMatching(/pregunta a.*publica.*En marcha cuando se cortó.*npm publish/s);

/** A thread of Codex is known again by its leased account alone. */
test.each([
  ['claude', 'quit', false, NOTA_REINICIO],
  ['claude', 'kill of every process', false, NOTA_REINICIO],
  ['codex', 'kill of the main process', false, TOLD],
  ['codex', 'kill of the main process', true, NOTA_REINICIO],
] as const)('%s goes on after a %s (leased: %s), and then with the queue', async (house, way, isLeased, prompt) => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [{ ...answered('a'), model: MODELS[house] }]);
  const cli = world[house];
  const service = isLeased ? await startAccountsService() : undefined;
  if (service) world.env.QOR_MODELOS_LOCAL = service.origin;
  else cli.signIn();
  const first = await startApp({ world });
  if (service) await first.page.evaluate((key) => window.api.subscriptionsSetKey(key), service.key);
  await chatIsOpen(first);
  cli.script([{ do: 'run', command: 'npm publish', meanwhile: [{ do: 'hang' }] }]);
  await write(first.page, 0, 'publica');
  await first.page.getByText('Running: npm publish').waitFor();
  await write(first.page, 0, 'y avisa');
  await first.page.getByText('en cola').waitFor();
  const [cut] = cli.runs('turn');
  if (way === 'quit') {
    await first.control.choose('Telvano', 'Salir de Telvano');
    await first.exitCode;
  } else {
    await written(first.page);
    await first.kill();
    if (way === 'kill of every process' && cut) process.kill(-cut.pid, 'SIGKILL');
  }

  const { page } = await startApp({ world });
  const answers = [...BEFORE, 'publica', 'Done.', 'y avisa', 'Done.'];
  await expect.poll(() => onScreen(page), { timeout: 20_000 }).toEqual([answers]);
  const [, resumed, queued, ...more] = cli.runs('turn');
  expect(resumed?.stdin.trim()).toEqual(prompt);
  expect([queued?.stdin, more]).toEqual([expect.stringContaining('y avisa'), []]);
  expect(resumed?.session === cut?.session).toBe(prompt === NOTA_REINICIO);
  expect(isRunning(cut?.pid ?? 0)).toBe(false);
});
