import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';

const open = chatPages();

test('the entries follow the selection, the half view and the close shortcut', async () => {
  const { page, inside, panel, choose } = await open(['a', 'b', 'c']);
  const entriesAt = async (place: number) => {
    await panel(place).click({ button: 'right' });
    const entries = await page.locator('#kbCtxMenu button:enabled').allTextContents();
    await page.keyboard.press('Escape');
    return entries;
  };
  expect(await entriesAt(2)).toEqual([
    'Renombrar',
    'Elegir modelo',
    'Ocupar 50% del espacio',
    'Duplicar chat',
    'Mover a otro espacio',
    'Compartir agente/contexto',
    'Restablecer tamaños',
    expect.stringMatching(/^Cerrar chat \((⌘|Ctrl\+)W\)$/),
    'Eliminar chat',
  ]);
  expect(await entriesAt(0)).toContain('Fusionar chats');

  await choose(0, 'ctxHalf');
  for (const place of [0, 1]) await panel(place).click({ modifiers: ['Shift'] });
  await inside.evaluate(({ settings }) => {
    settings.SHORTCUTS.close = { ctrl: true, alt: true, code: 'KeyK' };
  });
  const entries = await entriesAt(0);
  expect(entries).not.toContain('Renombrar');
  expect(entries).toEqual(
    expect.arrayContaining(['Restablecer vista', 'Crear nuevo workspace (+2 agentes)', 'Cerrar chat (Ctrl+Alt+K)']),
  );
});

test('a merge that lacks a second chat says how to select one, and does as it says', async () => {
  const { page, panel } = await open(['a', 'b', 'c']);
  const merge = async (place: number) => {
    await panel(place).click({ button: 'right' });
    expect(await page.locator('.panel.has-menu').count()).toBe(1);
    const entry = page.locator('#ctxMerge');
    const seen = [await entry.isEnabled(), await entry.textContent()];
    await page.keyboard.press('Escape');
    return seen;
  };
  await panel(0).click();
  expect(await merge(0)).toEqual([false, 'Fusionar chatsElige otro con Mayús+clic o Alt+Mayús+Intro']);
  await panel(1).click({ modifiers: ['Shift'] });
  expect(await merge(0)).toEqual([true, 'Fusionar chats']);

  await panel(0).click();
  await page.locator('.panel textarea').nth(2).press('Alt+Shift+Enter');
  await panel(0).click({ modifiers: ['Shift'] });
  expect(await merge(0)).toEqual([true, 'Fusionar chats']);
});

test('an entry does nothing once its panel is out of view', async () => {
  const { page, inside, panel } = await open(['a', 'b']);
  await panel(0).click({ button: 'right' });
  await inside.evaluate(({ workspaces }) => workspaces.openWorkspace('w2'));
  await page.click('#ctxClose');
  expect(await page.isVisible('#confirmClose')).toBe(false);
});

test('a rename reaches the store, the cards and the other side of a share, once', async () => {
  const { page, api, inside, choose, savedIndex } = await open(['a', 'b']);
  const seen = await inside.evaluateHandle(({ app: { neighbours }, conversations }) => {
    const seen = { cards: ['a', 'a', 'b'].map((id) => ({ agentConvId: id, agentTitle: id })), log: [] as string[] };
    Object.assign(neighbours.board, { cards: () => seen.cards, save: () => seen.log.push('board saved') });
    neighbours.share.shareRenamePush = (id) => seen.log.push(`pushed ${id}`);
    Object.assign(conversations.chatState.panels[0] ?? {}, { _pendingTitle: 'Viejo' });
    return seen;
  });
  const title = 'Largo '.repeat(30).trim();
  await choose(0, 'ctxRename');
  await page.keyboard.insertText(` ${title} `);
  for (const key of ['Control+w', 'Enter']) await page.keyboard.press(key);

  expect(await api.calls('convSaveMeta')).toHaveLength(1);
  expect((await savedIndex())[0]).toMatchObject({ title, titleCustom: true });
  const { cards, log } = await seen.jsonValue();
  expect([cards.map(({ agentTitle }) => agentTitle), log]).toEqual([
    [title, title, 'b'],
    ['board saved', 'pushed a'],
  ]);
  expect(await page.getAttribute('textarea:focus', 'placeholder')).toBe(title);
  expect(await inside.evaluate(({ conversations }) => conversations.chatState.panels[0]?._pendingTitle)).toBeNull();
});

test('Escape keeps the name, leaving the field sets it, and a refused save is told', async () => {
  const { page, api, choose, toast } = await open(['a', null]);
  const names = () => page.$$eval('#panels textarea', (all) => all.map((one) => one.getAttribute('placeholder')));
  const type = async (place: number, text: string) => {
    await choose(place, 'ctxRename');
    await page.keyboard.type(text);
  };
  await type(0, 'No');
  await page.keyboard.press('Escape');
  await type(1, 'Nuevo');
  await page.click('.panel-rename', { position: { x: 40, y: 40 } });
  expect(await page.getAttribute('textarea:focus', 'placeholder')).toBe('Nuevo');
  expect(await names()).toEqual(['a', 'Nuevo']);
  expect([await api.calls('convSaveMeta'), await page.locator('.panel-rename').count()]).toEqual([[], 0]);

  await api.always('convSaveMeta', { ok: false, error: 'store_read_only' });
  await type(0, 'Otro\n');
  expect(await toast()).toContain('No he podido guardar el nuevo nombre');
});
