import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { answered, onDisk } from '../../../test/at-desk.ts';
import { boardOf, cardOf, putBoard, storedBoard } from '../../../test/board-file.ts';
import { chatFile } from '../../../test/conversations.ts';
import { setDesk } from '../../../test/desk.ts';
import { createWorld } from '../../../test/world.ts';

const TITLES = [
  'Pinta el muro',
  'Lija la mesa',
  'Barre el taller',
  'Poda el seto',
  'Riega las lechugas',
  'Friega el suelo',
];

test('cards that were played just before a quit go on at the next start, each with one agent', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  const cards = TITLES.map((title, at) => cardOf(`k${at}`, { title, workspaceId: 'uno' }));
  putBoard(world, boardOf({ waiting: cards }));
  world.claude.always([{ do: 'gate', name: 'work' }]);
  const { page, main, exitCode } = await startApp({ world });
  await page.click('#tbKanban');
  await page.locator('[data-col=waiting] .kb-col-head').click({ button: 'right' });
  await page.getByText('Hacer todas estas tareas').click();
  await main(({ context }) => void setImmediate(() => context.shell.lifecycle.quit()));
  await exitCode;
  const agents = () => {
    const stored = Object.values(storedBoard(world).value.boards[0]?.cards ?? {});
    return new Set(stored.map(({ agentConvId }) => agentConvId || ''));
  };
  expect(agents()).toContain('');

  await startApp({ world });
  // Long before the watchdog would look for them.
  await expect.poll(() => agents().has(''), { timeout: 50_000 }).toBe(false);
  expect(agents().size).toBe(TITLES.length);
  await expect.poll(() => chatFile(world).chats()).toHaveLength(TITLES.length + 1);
  expect(onDisk(world, 'a')).toHaveLength(2);
});
