// Agents whose panel is taken away while they work. Each has run a command that must not run twice.
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from '../../../../test/app.ts';
import { atDesk, choose, goTo, onDisk, onScreen, write, written } from '../../../../test/at-desk.ts';

/** Longer than an opened chat takes to go on by itself, with its task or with its queue. */
const WOULD_GO_ON = 2500;

async function openFromHistory(page: Page, title: string): Promise<void> {
  await page.click('#historyBtn');
  await page.locator('#historyItems').getByText(title).click();
}

async function atWork() {
  const desk = await atDesk({ uno: ['a', 'b'], dos: ['c'] });
  desk.world.claude.script([
    { do: 'run', command: 'mail ana' },
    { do: 'gate', name: 'work' },
  ]);
  await write(desk.page, 0, 'Envía el informe');
  await desk.gatedRun();
  await write(desk.page, 0, 'Y luego archívalo');
  return desk;
}

const CUT = expect.stringMatching(/^⚠ Interrumpido/);

test('a chat closed at work rests with its queue, also after a restart, until its user has it continue', async () => {
  const { page, world, main, gone } = await atWork();
  await choose(page, 0, 'Cerrar chat');
  await page.click('#confirmYes');
  await expect.poll(() => onDisk(world, 'a')?.at(-1)).toEqual(CUT);
  await written(page);
  await main(({ context }) => void setImmediate(() => context.shell.lifecycle.quit()));
  await gone;

  const again = await startApp({ world });
  await again.page.waitForSelector('.panel .msg');
  await openFromHistory(again.page, 'Chat a');
  const rests = ['pregunta a', 'respuesta a', 'Envía el informe', CUT, 'Y luego archívalo'];
  await expect.poll(() => onScreen(again.page)).toContainEqual(rests);
  await again.page.waitForTimeout(WOULD_GO_ON);
  expect(world.claude.runs('turn')).toHaveLength(1);
  expect(await again.page.textContent('.status-line')).toContain('En pausa');

  await again.page.keyboard.type('continúa\n');
  await expect.poll(() => onDisk(world, 'a')?.slice(-4)).toEqual(['continúa', 'Done.', 'Y luego archívalo', 'Done.']);
  expect(world.claude.runs('turn')[1]?.stdin).toMatch(/Acciones ya ejecutadas.*mail ana/);
});

test.each([
  [
    'was moved',
    async (page: Page) => {
      await choose(page, 0, 'Mover a otro espacio');
      await page.getByRole('menuitem', { name: 'dos' }).click();
      await goTo(page, 'dos');
    },
  ],
  [
    'lost its workspace',
    async (page: Page) => {
      await page.click('#wsMenuBtn');
      await page.locator('#wsList').getByText('uno', { exact: true }).click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Eliminar espacio de trabajo' }).click();
      await page.click('#confirmYes');
      await openFromHistory(page, 'Chat a');
    },
  ],
])('the agent of a chat that %s rests where that is open now', async (_, takeAway) => {
  const { page, world } = await atWork();
  await takeAway(page);
  const rests = ['pregunta a', 'respuesta a', 'Envía el informe', CUT, 'Y luego archívalo'];
  await expect.poll(() => onScreen(page)).toContainEqual(rests);
  await page.waitForTimeout(WOULD_GO_ON);
  expect(world.claude.runs('turn')).toHaveLength(1);
});

test('a chat closed while it waits for a limit goes on once it is open again', async () => {
  const { page, world } = await atDesk({ uno: ['a', 'b'] });
  world.claude.script([{ do: 'limit' }]);
  await write(page, 0, 'Trabaja de noche');
  await page.locator('.status-line', { hasText: 'Reintento' }).waitFor();
  await choose(page, 0, 'Cerrar chat');
  await page.click('#confirmYes');
  await page.keyboard.press('Control+z');
  await expect.poll(async () => (await onScreen(page))[0]?.slice(-2)).toEqual(['Trabaja de noche', 'Done.']);
});
