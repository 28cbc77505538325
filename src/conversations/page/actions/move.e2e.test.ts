import { expect, test } from 'vitest';
import { chatPages, FOLDER, OTHER_FOLDER } from '../../../../test/chat-page.ts';

const open = chatPages();

type Opened = Awaited<ReturnType<typeof open>>;

const storedLists = ({ page }: Opened) =>
  page.evaluate(() =>
    JSON.parse(localStorage.getItem('workspaces') ?? '').map(({ panels }: { panels: unknown }) => panels),
  );

async function moveToDos(opened: Opened, place: number): Promise<void> {
  await opened.choose(place, 'ctxMoveWs');
  expect(await opened.page.locator('#kbCtxMenu button').allTextContents()).toEqual(['Dos']);
  await opened.page.click('#kbCtxMenu button');
}

/** Leaves the folder picker open. */
async function askForWorkspace({ panel, choose }: Opened, places: number[]): Promise<void> {
  for (const place of places) await panel(place).click({ modifiers: ['Shift'] });
  await choose(0, 'ctxCreateWs');
}

/** The shares that page storage knows. */
const sharedFrom = (srcFolder: string) => ({
  shareUnitProjectV1: '1',
  zuvShares: JSON.stringify({ a: { shareId: 's', members: [], rev: 1, owner: true, srcFolder } }),
});

test('a busy chat moves with its draft: stopped, listed once, and no undo brings it back', async () => {
  const opened = await open({ panels: ['a', 'b', 'c'], stored: sharedFrom(FOLDER) });
  const { page, api, inside, inView, savedIndex, toast, choose } = opened;
  await inside.evaluate(({ conversations, workspaces }) => {
    for (const id of ['w2', 'w1']) workspaces.openWorkspace(id);
    Object.assign(conversations.chatState.panels[0] ?? {}, { busy: true, reqId: 'r1' });
  });
  await page.fill('textarea[placeholder=a]', 'A medias');
  await choose(0, 'ctxHalf');
  await moveToDos(opened, 0);

  expect(await api.calls('abort')).toEqual([['r1', 'el chat se movió a otro espacio']]);
  expect(await toast()).toBe('Movido a Dos — se interrumpió el turno en curso');
  expect((await savedIndex())[0]).toMatchObject({ id: 'a', folder: OTHER_FOLDER });
  expect(await storedLists(opened)).toEqual([['b', 'c'], ['d', 'a'], []]);
  expect(await page.evaluate(() => localStorage.getItem('halfView:w1'))).toBeNull();
  expect(await page.getAttribute('textarea:focus', 'placeholder')).toBe('b');
  await page.keyboard.press('Control+z');
  expect(await inView()).toEqual(['b', 'c']);

  await inside.evaluate(({ workspaces }) => workspaces.openWorkspace('w2'));
  await expect.poll(inView).toEqual(['d', 'a']);
  expect(await page.locator('.panel textarea').last().inputValue()).toBe('A medias');
  // Though the user shares it, its agent works where he has put it.
  const folders = inside.evaluate(({ conversations: { chatState, panelRunFolder } }) =>
    chatState.panels.map((panel) => panelRunFolder(panel)),
  );
  expect(await folders).toEqual([OTHER_FOLDER, OTHER_FOLDER]);
});

test('the only chat leaves an empty panel, which cannot move; a refused save is no success', async () => {
  const opened = await open(['a']);
  await opened.api.always('convSaveMeta', { ok: false, error: 'store_read_only' });
  await moveToDos(opened, 0);
  expect(await opened.toast()).toContain('No he podido guardar el cambio de espacio');
  expect(await opened.inView()).toEqual([null]);
  await moveToDos(opened, 0);
  expect(await opened.toast()).toBe('Ese agente está vacío: no hay nada que mover.');
});

test('a chat whose last save failed is saved again before its panel goes', async () => {
  const opened = await open(['a', 'b']);
  await opened.inside.evaluate(async ({ conversations: { chatState, persistConversation } }) => {
    (window as unknown as { fakeAnswers: Map<string, unknown> }).fakeAnswers.delete('convUpsert');
    chatState.panels[0]?.history.push({ role: 'assistant', content: 'Sin guardar' });
    void persistConversation(chatState.panels[0] as never);
  });
  await opened.api.fail('convUpsert', 'cut');
  await moveToDos(opened, 0);
  const messages = [{}, {}, { content: 'Sin guardar' }];
  expect(await opened.api.calls('convUpsert')).toMatchObject([[{ messages }], [{ id: 'a', messages }]]);
  expect((await opened.savedIndex())[0]).toMatchObject({ id: 'a', folder: OTHER_FOLDER });
});

test('a selection becomes a workspace in grid order, with an unsaved chat and one that still loads', async () => {
  const opened = await open(['a', null, null, 'b']);
  const { page, api, inside, inView, savedIndex } = opened;
  await inside.evaluate(({ conversations: { chatState, setHalfView } }) => {
    chatState.panels[1]?.history.push({ role: 'user', content: 'Sin guardar' }, { role: 'assistant', content: 'Ya' });
    setHalfView(chatState.panels[0] as never, true);
  });
  await opened.api.hold('convGet');
  await opened.startLoad(2, 'c');
  await askForWorkspace(opened, [2, 0, 1]);
  await api.always('convGet', []);
  await api.answer('pickFolder', { path: '/data/tres', name: 'tres' });
  await api.answer('convGet', []);

  const moved = await inView();
  expect(moved).toEqual(['a', expect.any(String), 'c']);
  expect(await storedLists(opened)).toEqual([['b'], ['d'], [], moved]);
  const retagged = (await savedIndex()).filter(({ folder }) => folder === '/data/tres').map(({ id }) => id);
  expect(retagged.sort()).toEqual(moved.toSorted());
  expect(await page.evaluate(() => localStorage.getItem('halfView:w1'))).toBeNull();
});

test('while the folder is chosen, a panel may close and the workspace may change', async () => {
  const opened = await open(['a', 'b', 'c']);
  await askForWorkspace(opened, [0, 1]);
  await opened.inside.evaluate(({ conversations, workspaces }) => {
    conversations.closePanel(conversations.chatState.panels[1] as never);
    workspaces.openWorkspace('w2');
  });
  await opened.api.answer('pickFolder', { path: '/data/tres', name: 'tres' });
  expect(await storedLists(opened)).toEqual([['c'], ['d'], [], ['a']]);
  await opened.inside.evaluate(({ workspaces }) => workspaces.openWorkspace('w1'));
  expect(await opened.inView()).toEqual(['c']);
  expect(await opened.page.locator('#panels .messages').count()).toBe(1);
});

test.each([
  [null, ['a', 'b'], /^$/],
  ['/data', ['a', 'b'], /DENTRO de la carpeta raíz/],
  ['/data/../fuera', ['a', 'b'], /DENTRO de la carpeta raíz/],
  [`${OTHER_FOLDER}/`, ['a', 'b'], /ya es un espacio de trabajo/],
  ['/data/tres', [null, null], /^Nada que mover\.$/],
])('the folder %s for the panels %j changes nothing', async (path, shown, notice) => {
  const opened = await open(shown);
  await askForWorkspace(opened, [0, 1]);
  await opened.api.answer('pickFolder', path && { path, name: 'x' });
  expect(await opened.toast()).toMatch(notice);
  expect(await storedLists(opened)).toEqual([shown, ['d'], []]);
});
