/*
 * Drives the real page through the manager's overview and checks what a user would see. Each test
 * calls `open`, which loads the same three workspaces and two chats unless its scene replaces
 * them, and adds helpers that read the view in front, the cards and the marked place. Some checks
 * read the page's own modules through `inside`, to compare the state with what is drawn.
 */
import { expect, test } from 'vitest';
import { type ChatScene, chatPages } from '../../../test/chat-page.ts';

const openPage = chatPages();

/**
 * The three differ on purpose: w1 holds a chat and an empty place, w2 one chat, and w3 has neither
 * a folder nor panels.
 */
const SPACES = [
  { id: 'w1', name: 'Tienda', folder: '/data/uno', panels: ['a', null] },
  { id: 'w2', name: 'Blog', folder: '/data/dos', panels: ['d'] },
  { id: 'w3', name: 'Juego', panels: [] },
];

const updatedAt = Date.now();

/**
 * Only `a` has a summary, which gives its row the text that the confirmation test clicks. `d`
 * names the folder of w2, where its panel stands.
 */
const CHATS = [
  { id: 'a', title: 'Carrito', lastSummary: 'Total arreglado', updatedAt },
  { id: 'd', title: 'Portada', folder: '/data/dos', updatedAt },
];

async function open(scene: ChatScene = {}) {
  // The scene is spread last, so a test that passes `chats` replaces the whole list rather than
  // adding to it.
  const opened = await openPage({ panels: ['a', null], spaces: SPACES, chats: CHATS, ...scene });
  const { page, inside, api } = opened;
  await api.always('vaultSurface', []);
  return {
    ...opened,
    // Gives undefined when no view is in front, so a comparison with a name fails instead of
    // throwing.
    inFront: () => inside.evaluate(({ conversations }) => conversations.viewInFront()?.name),
    cards: () => page.locator('.zuv-space').allTextContents(),
    /** What the top bar marks, and the head of the board unless another view covers it. */
    place: () =>
      page.evaluate(() =>
        [...document.querySelectorAll('.zuv-on, .topbar [aria-pressed=true], .zuv-board-head :is(h1, button)')]
          .filter((element) => element.checkVisibility() && !element.closest('[inert]'))
          .map(({ textContent }) => textContent)
          .join(' | '),
      ),
    // A focus event on the window stands in for the user coming back to it. `void` keeps the
    // event's result from being sent back to the test.
    repaint: () => page.evaluate(() => void dispatchEvent(new Event('focus'))),
    // Reaches only chats that have a live panel. For any other id the loop changes nothing and
    // reports nothing, so the workspace of the chat has to be entered first.
    setBusy: (id: string, busy: boolean) =>
      inside.evaluate(
        ({ conversations }, [id, busy]) => {
          for (const panel of conversations.allLivePanels()) if (panel.convId === id) panel.busy = busy;
        },
        [id, busy] as const,
      ),
  };
}

test('the brand leads to the overview, and the top bar to a section and back', async () => {
  const { page, inFront, place } = await open();
  await page.click('.brandlabel');
  // `place` joins its finds in document order: here the marked brand, then the heading of the
  // board. In a section the back button comes between the two, as in "Vault | ← Overview | Vault".
  expect([await place(), await page.isVisible('#panels')]).toEqual(['Telvano | Overview', false]);
  await page.click('#tbVault');
  expect(await place()).toBe('Vault | ← Overview | Vault');

  await page.click('#tbKanban');
  // The kanban is a view of its own that covers the board, so the head drops out and only the mark
  // in the top bar is left.
  expect([await inFront(), await place()]).toEqual(['kanban', 'Kanban']);
  await page.click('.brandlabel');
  expect([await inFront(), await place()]).toEqual(['zuv', 'Telvano | Overview']);

  await page.click('#tbVault');
  await page.click('#zuvVaultBack');
  // Nothing is clicked before typing: the text arrives in `#zuvAsk` only if going back has put the
  // focus there.
  await page.keyboard.type('hola');
  expect([await place(), await page.inputValue('#zuvAsk')]).toEqual(['Telvano | Overview', 'hola']);
  await page.keyboard.press('Control+f');
  expect(await page.isVisible('#gsearch')).toBe(true);
});

test('a row opens its agent, an empty one its place, and a card its workspace, which is listed again', async () => {
  const { page, inside, inFront, cards } = await open();
  // Gives the active workspace and the index of the active panel, so `['w1', 1]` is the empty
  // second place of Tienda. An index of -1 would mean that the active panel is not in the list.
  const active = () =>
    inside.evaluate(({ conversations: { chatState }, workspaces: { workspaceState } }) => [
      workspaceState.activeWsId,
      chatState.panels.indexOf(chatState.activePanel as never),
    ]);
  await page.click('.brandlabel');
  await page.click('text=Agente vacío');
  expect([await inFront(), await active()]).toEqual(['ws', ['w1', 1]]);

  await page.click('.brandlabel');
  await page.focus('.zuv-space');
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  // Polled, since the keys return before the workspace has changed. Place 0 of w2 is where Portada
  // stands.
  await expect.poll(active).toEqual(['w2', 0]);

  await page.click('.brandlabel');
  await page.click('.zuv-card:has-text("Juego")', { button: 'right' });
  await page.click('text=Ocultar espacio');
  // Hiding takes the card away but not the workspace: the menu still offers w3, and choosing it
  // there brings its card back.
  await expect.poll(cards).toEqual(['Tienda', 'Blog']);
  await page.click('#wsMenuBtn');
  await page.click('#wsMenu [data-id=w3]');
  await page.click('.brandlabel');
  expect([await active(), await cards()]).toEqual([
    ['w3', 0],
    ['Tienda', 'Blog', 'Juego'],
  ]);
  await page.click('.zuv-space:text("Tienda")');
  expect([await inFront(), (await active())[0]]).toEqual(['ws', 'w1']);
});

test('a done line is confirmed in the overview and in its chat at once', async () => {
  const { page, inside } = await open();
  await page.click('.brandlabel');
  await page.click('text=Total arreglado');
  // Reads the stored confirmation and the drawn box in one step, so neither can change between the
  // two readings. The first is a boolean and `ariaChecked` a string, hence `[true, 'true']`.
  const state = () =>
    inside.evaluate(({ chat }) => [
      chat.CONVCONFIRM.get('a'),
      document.querySelector('.zuv-task .app-action')?.ariaChecked,
    ]);
  expect(await state()).toEqual([true, 'true']);
  await page.press('.zuv-task .app-action', 'Space');
  expect(await state()).toEqual([false, 'false']);
});

test('a repaint leaves alone what the user points at, has focused or opened', async () => {
  const { page, cards, repaint, setBusy, enter } = await open();
  // Visiting w2 gives Portada the live panel that `setBusy` needs; going on to w1 leaves that one
  // active.
  await enter('w2');
  await enter('w1');
  await page.click('.brandlabel');
  const portada = page.locator('.zuv-agent', { hasText: 'Portada' });
  // Time stands still, so the hand is still there however long the steps take.
  await page.clock.install();
  // The clock can only be paused at a moment still ahead of the page's own, so the target lies a
  // minute on.
  await page.clock.pauseAt(Date.now() + 60_000);
  await portada.hover();
  await portada.locator('button').focus();
  await setBusy('d', true);
  await repaint();
  // The row already shows the work while the order of the cards stays as it was: a repaint may
  // change a row under the hand but not move it.
  expect([await cards(), await portada.getAttribute('class')]).toEqual([
    ['Tienda', 'Blog', 'Juego'],
    expect.stringContaining('working'),
  ]);
  // Once the hand rests, the workspace at work comes first and takes the focus along.
  await page.clock.runFor(2_000);
  // Blog moves from second to first only now. The next line checks that the focus went with the
  // row and was not lost when the cards changed places.
  await expect.poll(cards).toEqual(['Blog', 'Tienda', 'Juego']);
  await page.waitForSelector('.zuv-open:focus >> text=Portada');
});

test('what is renamed from the top bar shows at once', async () => {
  const { page, cards, enter } = await open();
  await enter('w1');
  await page.click('.brandlabel');
  await page.click('#wsMenuBtn');
  await page.click('#wsMenu [data-id=w2]', { button: 'right' });
  await page.click('text=Renombrar');
  await page.keyboard.type('Diario');
  await page.keyboard.press('Enter');
  await expect.poll(cards).toEqual(['Tienda', 'Diario', 'Juego']);

  await page.click('#historyBtn');
  const row = page.locator('#historyItems > *', { hasText: 'Portada' });
  await row.hover();
  await row.locator('.history-rename').click();
  await page.keyboard.type('Cabecera');
  await page.keyboard.press('Enter');
  // The history was opened over the overview, and nothing leads back to it here, so the new name
  // has to reach the board by itself.
  await page.waitForSelector('.zuv-name:text("Cabecera")');
});

test('the button of the workspaces lies below no other, however narrow the window', async () => {
  const { page } = await open();
  // The name of a workspace would take the button's words away.
  await page.locator('#wsInView').evaluate((name) => name.replaceChildren());
  // Probes two points at half height, 3 pixels inside each side: for a button from 100 to 180
  // these are 103 and 177. A neighbour lying over either edge is found in its stead. A point
  // outside the window yields null, which also counts as covered.
  const isWhole = () =>
    page.locator('#wsMenuBtn').evaluate((button) => {
      const { left, right, top, bottom } = button.getBoundingClientRect();
      return [left + 3, right - 3].every((x) => button.contains(document.elementFromPoint(x, (top + bottom) / 2)));
    });
  // 859 and 860 try both sides of a single pixel, where a layout may switch. The width goes into
  // the expectation so that a failure tells which one broke.
  for (const width of [560, 600, 700, 859, 860, 1000]) {
    await page.setViewportSize({ width, height: 700 });
    expect([width, await isWhole()]).toEqual([width, true]);
  }
});

test('the overview and the history show the longest name that a chat gets by itself', async () => {
  // Sixty characters long.
  const title = 'Compara los precios de las tres tiendas y prepara un informe';
  const { page, inside } = await open({ chats: [{ id: 'a', title, updatedAt }] });
  await page.setViewportSize({ width: 1920, height: 1000 });
  // Text that is cut off makes the scroll size exceed the visible box, even where an ellipsis
  // hides it. Both directions are compared, as a name may run too wide or wrap into too many
  // lines.
  const isWhole = (name: string) =>
    page
      .locator(name, { hasText: title })
      .evaluate((place) => place.scrollWidth <= place.clientWidth && place.scrollHeight <= place.clientHeight);
  await page.click('#historyBtn');
  expect(await isWhole('.history-title')).toBe(true);
  await inside.evaluate(({ conversations }) => conversations.showView('zuv'));
  for (const width of [1000, 1280, 1920]) {
    await page.setViewportSize({ width, height: 800 });
    expect([width, await isWhole('.zuv-name')]).toEqual([width, true]);
  }
});
