/*
 * Drives the page's side of an update: whether it lets the application restart, and what it tells
 * the user. Most tests open the chat page alone, send it events through `api` and read the calls
 * that it makes in answer; the last one starts the whole application and asks from its main
 * process. A yes locks the page behind an overlay until the restart is cancelled or a time has
 * passed, so the order of asks, cancellations and key presses matters within a test.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { boardFile } from '../../../test/board-file.ts';
import { putCards } from '../../../test/card-editor.ts';
import { chatPages } from '../../../test/chat-page.ts';

const openChats = chatPages();

/** A page whose saves succeed. `ask` plays an update that wants to begin the application anew. */
async function open() {
  const opened = await openChats();
  const { api, inside, page } = opened;
  await putCards(inside, { waiting: [{ id: 'Una tarjeta' }] });
  return {
    ...opened,
    async ask() {
      await api.emit('onPrepareRestart', undefined);
      // Each ask adds a call of `restartReady`, so the last one answers this ask. Without any call
      // `safe` is missing, and the comparison with YES or NO fails.
      const [answer] = (await api.calls('restartReady')).at(-1) ?? [];
      return { ...(answer as { safe: boolean }), isLocked: await page.isVisible('#zuvUpdatingOverlay') };
    },
  };
}

/**
 * Answer and overlay are compared together: a yes has to lock the page, and a no has to leave it
 * usable.
 */
const YES = { safe: true, isLocked: true };
const NO = { safe: false, isLocked: false };

test('an idle page agrees and takes no input until the restart is cancelled, or long overdue', async () => {
  const { page, api, ask } = await open();
  // The fake clock has to be there before the page sets the timer of its lock, or `runFor` could
  // not move that timer.
  await page.clock.install();
  await page.click('#panels textarea');
  // A space alone is no draft, so the page still agrees.
  await page.keyboard.type(' ');
  expect(await ask()).toEqual(YES);
  // None of this may reach the page under the overlay; the value read after the cancellation would
  // show it.
  await page.keyboard.type('perdido');
  await page.keyboard.press('Escape');
  await page.mouse.click(300, 300);
  expect(await ask()).toEqual(YES);
  await api.emit('onRestartCancelled', undefined);
  // No click comes first: the cancellation has to leave the caret in the field, behind the space.
  // The result ' x' also proves that 'perdido' was swallowed.
  await page.keyboard.type('x');
  expect(await page.inputValue('#panels textarea')).toBe(' x');
  // Leaves the space alone again, since a letter would count as a draft and turn the next answer
  // into a no.
  await page.keyboard.press('Backspace');
  expect(await ask()).toEqual(YES);
  // The lock still holds after 19 seconds and is gone after 20, which fits the 15 of
  // `waits.lockHolds` and some seconds more.
  await page.clock.runFor(19_000);
  expect(await page.isVisible('#zuvUpdatingOverlay')).toBe(true);
  await page.clock.runFor(1_000);
  expect(await page.isVisible('#zuvUpdatingOverlay')).toBe(false);
});

test('whatever would be lost or cut is a no, and the page is free at once', async () => {
  const { api, page, ask, set, inside } = await open();
  const field = '#panels textarea';
  await page.fill(field, 'a medias');
  expect(await ask()).toEqual(NO);
  await page.fill(field, '');
  // Whatever takes the focus would end a rename.
  await inside.evaluate(({ ui }) =>
    ui.editName(document.body, { className: 'renamed', value: 'Uno', placeholder: '' }, () => {}),
  );
  for (const name of ['Do', '']) {
    await page.fill('.renamed', name);
    expect(await ask()).toEqual(NO);
  }
  // Typed without a click into the field that the loop left empty: the no must not have taken the
  // focus away.
  await page.keyboard.type('Dos');
  expect(await page.inputValue('.renamed')).toBe('Dos');
  // Gives the rename up; an open one would spoil the yes that is expected further down.
  await page.keyboard.press('Escape');

  for (const state of [{ busy: true }, { _finalizing: true }, { attachments: [{ path: '/data/uno/a.png' }] }]) {
    await set(0, state as never);
    // The state stands beside the answer so that a failure shows which of them was let through.
    expect([await ask(), state]).toEqual([NO, state]);
    await set(0, { busy: false, _finalizing: false, attachments: [] });
  }
  // The loop agent's chat lives apart.
  for (const attachments of [[{ path: '/data/uno/a.png' }], []]) {
    await inside.evaluate(({ conversations: { allLivePanels, allPanels } }, attachments) => {
      // Panels that `allLivePanels` leaves out: an attachment there has to count as well.
      const apart = allPanels().filter((panel) => !allLivePanels().includes(panel));
      for (const panel of apart) Object.assign(panel, { attachments });
    }, attachments);
    expect(await ask()).toEqual(attachments.length > 0 ? NO : YES);
    // The second round ends in a yes, which locks the page, and the steps below need it free.
    await api.emit('onRestartCancelled', undefined);
  }
  // The board's name is stored already, and the card's editor is closed.
  await inside.evaluate(({ conversations }) => conversations.showView('kanban'));
  // Makes sure that the field is filled, or the yes below would prove nothing.
  expect(await page.inputValue('#kbBoardName')).not.toBe('');
  expect(await ask()).toEqual(YES);
});

test('a board that cannot be saved holds the update up, and says so', async () => {
  const { ask, inside, toast } = await open();
  await inside.evaluate(({ app, board, context }) => {
    // Every save fails from here on, so the new name set below is a change that the page cannot
    // store.
    Object.assign(context.api, { kbSaveSync: () => ({ ok: false, readOnly: true }) });
    const [one] = board.bootPorts.board().boards;
    if (one) one.name = 'Otro';
    app.neighbours.board.save();
  });
  expect(await ask()).toEqual(NO);
  expect(await toast()).toBe('La actualización espera: el tablero no se puede guardar en la carpeta .zuv');
});

test('an update that cannot be installed is told once for each version, with the way to a copy', async () => {
  const { page, api } = await open();
  const tell = (version: string) =>
    api.emit('onUpdateStuck', { version, tries: 3, since: 1, lacksRoom: false, page: 'https://telvano.invalid/' });
  await tell('1.9.0');
  await tell('1.10.0');
  await tell('1.10.0');
  // One notice is left of three events: 1.10.0 has taken the place of 1.9.0, and its repetition
  // has added none.
  expect(await page.locator('#updStuck').allInnerTexts()).toEqual([expect.stringMatching(/^La versión 1\.10\.0 está/)]);
  await page.getByRole('button', { name: 'Descargar' }).click();
  expect(await api.calls('openExternal')).toEqual([['https://telvano.invalid/']]);
  await page.click('#updStuck [aria-label=Cerrar]');
  expect(await page.isVisible('#updStuck')).toBe(false);
  // Each event is acknowledged, the repeated one too, although it shows nothing new.
  expect(await api.calls('updateStuckShown')).toEqual([['1.9.0'], ['1.10.0'], ['1.10.0']]);
});

test('the whole application agrees once its last card is on the disk, and not while one is being written', async () => {
  const { world, page, main } = await startApp({ signedIn: true });
  const ask = () =>
    main(({ context: { registry, sendToPage } }) => {
      // Listens before the page is asked, so that a quick answer is not missed.
      const answer = new Promise((resolve) => registry.once('zuv:restart-ready', resolve));
      sendToPage('zuv:prepare-restart');
      return answer;
    });
  await page.click('#tbKanban');
  await page.keyboard.press('Control+n');
  await page.keyboard.type('La última');
  expect(await ask()).toEqual({ safe: false });
  // Closes the editor and keeps the card, which is what the file has to show below.
  await page.keyboard.press('Escape');
  expect(await ask()).toEqual({ safe: true });
  // Read without waiting: a yes means that the card is in the file already.
  expect(readFileSync(boardFile(world), 'utf8')).toContain('La última');
});
