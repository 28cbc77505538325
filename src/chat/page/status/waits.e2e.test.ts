// More chats at work than the computer takes, in the whole application.
import { expect, test } from 'vitest';
import { atDesk, goTo, panelAt, write } from '../../../../test/at-desk.ts';

const FULL = 'Ya trabajan los 3 agentes que aguanta este equipo';

test('a turn that waits for its slot says so wherever its chat shows, also after a reload, and then begins at 0%', async () => {
  const { page, world } = await atDesk(
    { uno: ['a', 'b', 'c'], dos: ['d'] },
    { before: ({ waits }) => Object.assign(waits.agents, { earlyEntry: 600_000 }) },
  );
  // Counts the turns that stand at their gate, so a turn that was only sent, or that still waits,
  // is left out.
  const working = () => world.claude.runs('turn').filter(({ waitingAt }) => waitingAt).length;
  for (const index of [0, 1, 2]) {
    world.claude.script([{ do: 'gate', name: `chat ${index}` }]);
    await write(page, index, 'Ordena las fotos');
    // Each turn must stand at its gate before the next chat writes. Otherwise the fourth turn
    // could meet a free slot and would not wait at all.
    await expect.poll(working).toBe(index + 1);
  }
  await goTo(page, 'dos');
  world.claude.script([{ do: 'gate', name: 'chat 3' }]);
  await write(page, 0, 'Ordena las fotos');
  const line = () => panelAt(page, 0).locator('.status-line > *').allTextContents();
  await expect.poll(line).toEqual(['Espera su turno', FULL]);

  // Set before the reload, because the rows below are read without going to another view first.
  await page.evaluate(() => localStorage.setItem('lastView', 'zuv'));
  await page.reload();
  const row = page.locator('.zuv-agent', { hasText: 'Chat d' });
  await expect.poll(() => row.locator('.zuv-task').textContent()).toBe(`⏳Espera su turno · ${FULL}`);
  expect(await row.locator('.zuv-dot.busy').count()).toBe(0);
  // Its workspace can be neither hidden nor deleted there, like any other whose agents have a turn.
  await row.click({ button: 'right' });
  expect(await page.getByRole('menuitem').count()).toBe(0);
  await goTo(page, 'dos');
  expect(await line()).toEqual(['Espera su turno', FULL]);

  // Ends the wait of the fourth turn, whose own gate stays shut. Had the ten-minute-capable wait
  // counted as work, the line would begin above 0%: two seconds are already enough for 1%.
  world.claude.open('chat 0');
  await expect.poll(async () => (await line())[0]).toBe('0% Pensando');
});
