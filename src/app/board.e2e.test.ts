// The board over its files: what a restart, another writer, the trash and a full disk do to it.
import { existsSync, mkdirSync, readFileSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type App, startApp } from '../../test/app.ts';
import { written } from '../../test/at-desk.ts';
import { boardFile, boardOf, cardOf, places, putBoard, storedBoard } from '../../test/board-file.ts';
import { chatFile, said } from '../../test/conversations.ts';
import { setDesk } from '../../test/desk.ts';
import { createWorld, type World } from '../../test/world.ts';
import { TRASH_TTL_MS } from '../board/limits.ts';
import type { Board } from '../board/records.ts';
import { zuvPaths } from '../workspaces/main/index.ts';

/**
 * Plays the other writer: it reads the stored file, lets the callback change each board in place,
 * and saves with the next generation number, so 1 becomes 2.
 */
function rewrite(world: World, change: (board: Board) => void): void {
  const { _zuvTgGen, value } = storedBoard(world);
  value.boards.forEach(change);
  putBoard(world, value, _zuvTgGen + 1);
}

/** A chat stands beside the board. */
function worldWith(board: object, messages = [said('Hola'), said('Hola', { role: 'assistant' })]): World {
  const world = setDesk(createWorld(), { uno: ['a'] }, [{ id: 'a', title: 'Chat', updatedAt: 1, messages }]);
  putBoard(world, board);
  return world;
}

/**
 * Opens the context menu of an element on the board and picks an entry by its visible name.
 */
async function choose(page: Page, on: string, entry: string): Promise<void> {
  await page.click(`#kbBoard ${on}`, { button: 'right' });
  await page.getByRole('menuitem', { name: entry }).click();
}

/**
 * Quits in the orderly way, unlike kill. The quit is put off with setImmediate so that the call
 * into the main process can return before that process goes away, and void keeps the timer handle
 * out of the answer. Awaiting gone ensures that a second start does not meet the first.
 */
async function quit({ main, gone }: App): Promise<void> {
  await main(({ context }) => void setImmediate(() => context.shell.lifecycle.quit()));
  await gone;
}

test('the first card makes the file, and a column that was deleted comes back with its cards', async () => {
  const { page, world } = await startApp({ signedIn: true });
  await page.click('#tbKanban');
  // Looking at the board writes nothing: the default columns are on the screen while the file does
  // not exist yet.
  expect([await page.inputValue('#kbBoardName'), await places(page), existsSync(boardFile(world))]).toEqual([
    'General',
    'Planificado: | En proceso: | Para revisar: | Completado:',
    false,
  ]);
  await page.keyboard.press('Control+n');
  await expect.poll(() => existsSync(boardFile(world))).toBe(true);
  expect(storedBoard(world)._zuvTgGen).toBe(1);
  // The first save already leaves a backup with the same bytes.
  expect(readFileSync(`${boardFile(world)}.bak`)).toEqual(readFileSync(boardFile(world)));

  await page.keyboard.press('Escape');
  await page.click('#kbBoards');
  await page.getByText('Tablero 1', { exact: true }).click();
  await choose(page, '[data-col=progress] .kb-col-head', 'Nueva columna');
  await page.keyboard.type('Ideas');
  await page.keyboard.press('Enter');
  // The new column was made from the menu of En proceso, the second, and stands right after it as
  // the third.
  const head = ':nth-child(3) > .kb-col-head';
  // A new card goes on top, so typing a and then b gives b a.
  for (const title of ['a', 'b']) {
    await choose(page, head, 'Nueva tarjeta');
    await page.keyboard.type(title);
    await page.keyboard.press('Enter');
  }
  // Given a string, toMatch looks for a substring, so the bars are plain characters here and not
  // alternatives.
  expect(await places(page)).toMatch('En proceso: | Ideas: b a | Para revisar:');
  await choose(page, head, 'Eliminar columna');
  await page.click('#confirmYes');
  // Undo must bring back the column in its old place together with both cards in their old order.
  // The reload below shows that this state was kept and not just drawn.
  await page.keyboard.press('Control+z');
  const left = 'Planificado: (sin título) | En proceso: | Ideas: b a | Para revisar: | Completado:';
  expect(await places(page)).toBe(left);
  await page.reload();
  await page.click('#tbKanban');
  expect(await places(page)).toBe(left);
});

test('a title that is typed beside six million characters is there after the window closed', async () => {
  // Makes the board slow to save: the card's content alone is more than six million characters
  // long.
  const picture = `<img src="data:image/png;base64,${'A'.repeat(6_000_000)}">`;
  const world = worldWith(boardOf({ waiting: [cardOf('k1', { content: picture })] }));
  const first = await startApp({ world });
  await first.page.click('#tbKanban');
  await first.page.keyboard.press('Control+n');
  await first.page.keyboard.type('Pan');
  // The window closes right after the last key, with no wait for the file. The title survives if
  // closing waits for the pending save.
  await quit(first);
  const { page } = await startApp({ world });
  await page.click('#tbKanban');
  // The toast must be absent too, so the second start had nothing to report.
  expect([await places(page), await page.isVisible('#toast')]).toEqual([
    'Planificado: Pan k1 | En proceso: | Para revisar: | Completado:',
    false,
  ]);
  // The large card came through the save unshortened.
  expect(storedBoard(world).value.boards[0]?.cards.k1?.content).toBe(picture);
});

test('a picture that is copied from card to card has a file for each', async () => {
  const world = worldWith(boardOf({ waiting: [cardOf('k1'), cardOf('k2')] }));
  const { page } = await startApp({ world });
  await page.click('#tbKanban');
  await page.dblclick('[data-id=k1] .kb-card-title');
  // Pastes a real picture without the system clipboard: an 8 by 8 canvas becomes a PNG file inside
  // a made-up paste event. The file needs its type spelled out, since File does not take it over
  // from the blob. The event bubbles to reach listeners further up, and is cancelable so that a
  // handler can replace the browser's own paste.
  await page.locator('#kbEdContent').evaluate(async (field) => {
    const canvas = new OffscreenCanvas(8, 8);
    canvas.getContext('2d')?.fillRect(0, 0, 8, 8);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'valla.png', { type: 'image/png' }));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  await page.waitForSelector('#kbEdContent img[src^="data:image/png"]');
  // From here the real clipboard is used: the whole content of k1, picture included, is copied and
  // pasted into k2.
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+c');
  await page.keyboard.press('Escape');
  await page.dblclick('[data-id=k2] .kb-card-title');
  await page.keyboard.press('Control+v');
  await page.waitForSelector('#kbEdContent img[src^="data:image/png"]');
  await page.keyboard.press('Escape');
  const pictures = () =>
    ['k1', 'k2'].map((id) => storedBoard(world).value.boards[0]?.cards[id]?.images?.map(({ path }) => path));
  // Saving takes a moment, so the file is polled until both cards name exactly one picture.
  await expect.poll(pictures).toEqual([[expect.any(String)], [expect.any(String)]]);
  // The set merges equal paths. Had both cards pointed to one file, a single true would remain and
  // the comparison would fail.
  const paths = new Set(pictures().flat());
  expect([...paths].map((path) => existsSync(String(path)))).toEqual([true, true]);
});

test("another writer's cards come in the middle of a drag and under an open card, and undo leaves them", async () => {
  // Either handler would set window.ran if the markup ever came alive. The text is brought in
  // through a new card and through one that is open in the editor, and the flag is checked after
  // both.
  const hostile = '<img src="x" onerror="window.ran = 1"><svg onload="window.ran = 1"></svg>';
  const world = worldWith(boardOf({ waiting: [cardOf('k1'), cardOf('k2')], progress: [cardOf('k3')] }));
  const { page } = await startApp({ world });
  const card = () => storedBoard(world).value.boards[0]?.cards.k1;
  await page.click('#tbKanban');
  await page.click('#kbBoard [data-id=k3]');
  // The copy of k3 gives undo a step of the user's own to take back. The poll waits until it is
  // stored, so that the rewrite starts from a file that has it.
  await page.keyboard.press('Control+c');
  await page.keyboard.press('Control+v');
  await expect.poll(() => storedBoard(world).value.boards[0]?.cardOrder.progress?.length).toBe(2);
  rewrite(world, (board) => {
    Object.assign(board.cards, { k4: cardOf('k4', { content: hostile }) });
    board.cardOrder.waiting?.unshift('k4');
  });
  // The drag is made by hand, because the undo has to fall between pressing and releasing the
  // button. The second hover is forced, as the dragged card may lie over its target.
  await page.hover('#kbBoard [data-id=k2] .kb-card-title');
  await page.mouse.down();
  await page.hover('#kbBoard [data-col=done] .kb-col-body', { force: true });
  await page.keyboard.press('Control+z');
  await page.mouse.up();
  // Three things came together: k4 from outside stayed, the undo removed the copy of k3, and the
  // drop still took k2 to the last column.
  expect(await places(page)).toBe('Planificado: k4 k1 | En proceso: k3 | Para revisar: | Completado: k2');

  await expect.poll(() => storedBoard(world).value.boards[0]?.cardOrder.done).toEqual(['k2']);
  await page.dblclick('#kbBoard [data-id=k1] .kb-card-title');
  // The open card is changed from outside, and then the user sets a priority in the same editor.
  rewrite(world, ({ cards }) => Object.assign(cards.k1 ?? {}, { content: `<p>De fuera</p>${hostile}` }));
  await page.click('#kbEdSeg .prio-high');
  await page.locator('#kbEdContent', { hasText: 'De fuera' }).waitFor();
  // Undo takes back the user's priority and must leave the text that came from outside, which is
  // checked again in the file.
  await page.keyboard.press('Control+z');
  expect(await page.textContent('#kbEdSeg .on')).toBe('Ninguna');
  await page.keyboard.press('Escape');
  await expect.poll(() => card()).toMatchObject({ priority: 'none', content: expect.stringContaining('De fuera') });
  await page.keyboard.press('Control+f');
  await page.keyboard.type('fuera');
  // The search finds the outside text too: of all the cards, k1 alone stays visible.
  await expect.poll(() => page.locator('#kbBoard .kb-card:visible').count()).toBe(1);
  await page.keyboard.press('Escape');
  expect(await page.evaluate(() => 'ran' in window)).toBe(false);

  // This time a different board takes the place of the file, not a change to the old one. The undo
  // steps belonged to the former board, so none may be applied to the new one.
  putBoard(world, boardOf({ waiting: [cardOf('otra')] }, 'another'));
  await page.getByText('Esta carpeta tiene su propio tablero').waitFor();
  await page.keyboard.press('Control+z');
  await page.getByText('Nada que deshacer').waitFor();
  expect(await places(page)).toMatch('Planificado: otra | En proceso: |');
  // The replaced board is not lost: its content is kept in a file of its own.
  expect(readFileSync(join(zuvPaths(world.root).data, 'kanban-recuerdo.json'), 'utf8')).toContain('De fuera');
});

test('a deleted card leaves its chat two days later, and nothing brings it back', async () => {
  // A chat message that carries a copy of its card, title included. The card k1 will be deleted,
  // while k2 shows that the cleaning touches nothing else.
  const task = (id: string) => said('Haz esto', { kbCard: id, kbCardSnap: { title: `Secreto ${id}`, content: '' } });
  const messages = [task('k1'), task('k2'), said('Hecho', { role: 'assistant' })];
  const world = worldWith(boardOf({ waiting: [cardOf('k1'), cardOf('k2')] }), messages);
  const first = await startApp({ world });
  await first.page.click('#tbKanban');
  await first.page.click('#kbBoard [data-id=k1]');
  // The page's cached board from before the deletion. It is put back later as a stale cache that
  // still knows k1.
  const former = await first.page.evaluate(() => localStorage.getItem('kanban'));
  await first.page.keyboard.press('Delete');
  await quit(first);
  const { _zuvTgGen, value } = storedBoard(world);
  // Moves the deletion back by exactly the time that the trash keeps a card, so the next start
  // finds it due and the test need not wait two days.
  putBoard(world, { ...value, tombstones: { k1: Date.now() - TRASH_TTL_MS } }, _zuvTgGen);

  const { page } = await startApp({ world });
  await expect.poll(() => page.locator('.kb-embed').allInnerTexts()).toEqual(['Tarjeta borrada', 'k2']);
  // The title is gone from the file itself and not merely hidden in the panel.
  expect(chatFile(world).text()).not.toContain('Secreto k1');
  expect(chatFile(world).text()).toContain('Secreto k2');
  // The entry moves from tombstones to purgadas, so the board still knows that k1 was removed for
  // good.
  await expect
    .poll(() => storedBoard(world).value)
    .toMatchObject({ tombstones: {}, purgadas: { k1: expect.anything() } });
  // Two ways back are tried, the old cache on a reload and then undo. Neither may return the card.
  await page.evaluate((cache) => localStorage.setItem('kanban', cache ?? ''), former);
  await page.reload();
  await page.click('#tbKanban');
  await page.keyboard.press('Control+z');
  expect(await places(page)).toMatch('Planificado: k2 |');
});

test('what a full disk refuses stays on the board, also after a kill', async () => {
  const world = worldWith(boardOf({ waiting: ['k1', 'k2', 'k3'].map((id) => cardOf(id)), progress: [cardOf('k4')] }));
  const first = await startApp({ world });
  const { page } = first;
  await page.click('#tbKanban');
  await page.click('#kbBoard [data-id=k3]');
  await page.keyboard.press('Control+c');
  await page.keyboard.press('Control+v');
  // This stored copy is the last change before the disk refuses, and so the one that undo must
  // find later.
  await expect.poll(() => storedBoard(world).value.boards[0]?.cardOrder.waiting?.length).toBe(4);
  // No draft can be written there.
  mkdirSync(`${boardFile(world)}.tmp`);
  await page.click('#kbBoard [data-id=k2]');
  await page.click('#kbBoard [data-id=k4]', { modifiers: ['Control'] });
  // A deletion that cannot be saved is taken back in full: both cards return to their columns and
  // are still selected, ready for another try.
  await page.keyboard.press('Delete');
  await page.getByText('No se pudo borrar: el tablero no llegó al disco').waitFor();
  expect(await places(page)).toMatch('Planificado: k1 k2 k3 k3 | En proceso: k4 |');
  expect(await page.locator('.kb-card.selected .kb-card-title').allTextContents()).toEqual(['k2', 'k4']);
  // The refused deletion left no undo step. What goes is the older copy of k3, leaving one k3 of
  // two.
  await page.keyboard.press('Control+z');
  expect(await places(page)).toMatch('Planificado: k1 k2 k3 | En proceso: k4 |');
  await page.keyboard.press('Control+n');
  await page.keyboard.press('Tab');
  await page.keyboard.type('Pan');
  await page.keyboard.press('Enter');
  // The file cannot take the new card, so the page's own storage is its one place. The kill must
  // wait until it is there.
  await expect.poll(() => page.evaluate(() => localStorage.getItem('kanban'))).toContain('Pan');
  await written(page);
  await first.kill();

  // With the folder out of the way, drafts can be written again.
  rmdirSync(`${boardFile(world)}.tmp`);
  const again = await startApp({ world });
  await again.page.click('#tbKanban');
  // The card comes back although the file never held it, and the undone copy stays away. The poll
  // below then sees the card reach the file.
  expect(await places(again.page)).toMatch('Planificado: Pan k1 k2 k3 | En proceso: k4 |');
  await expect.poll(() => readFileSync(boardFile(world), 'utf8')).toContain('Pan');
});
