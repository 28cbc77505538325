/*
 * Runs the whole app and checks that a board file rewritten from outside reaches the board already
 * in view, with no click after the one that opens it. The text is polled because the change passes
 * through the file look, the store and the page before it shows.
 */
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { boardOf, cardOf, places, putBoard } from '../../../test/board-file.ts';
import { setDesk } from '../../../test/desk.ts';
import { createWorld } from '../../../test/world.ts';

test('a card that another computer finishes moves on the board in view, without a click', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, []);
  const other = cardOf('otra');
  putBoard(world, boardOf({ waiting: [other], progress: [cardOf('tarea')], review: [], done: [] }));
  const { page } = await startApp({ world, signedIn: true });
  await page.click('#tbKanban');
  const shown = () => places(page);
  await expect.poll(shown).toBe('Planificado: otra | En proceso: tarea | Para revisar: | Completado:');
  // Changes the title as well as the column, so the final text shows that the card's content came
  // along too.
  const finished = cardOf('tarea', { title: 'hecha' });
  putBoard(world, boardOf({ waiting: [other], progress: [], review: [], done: [finished] }), 2);
  await expect.poll(shown).toBe('Planificado: otra | En proceso: | Para revisar: | Completado: hecha');
});
