import { expect, test } from 'vitest';
import { type ChatPage, chatPages } from '../../../../test/chat-page.ts';
import type { Workspace } from '../../records.ts';

const open = chatPages();

const space = (id: string, more?: Partial<Workspace>): Workspace => ({ id, name: id, panels: [], ...more });

async function openMenu(spaces = ['a', 'b', 'c'].map((id) => space(id))) {
  const opened = await open({ spaces });
  const { page, inside } = opened;
  await inside.evaluate(({ workspaces }) => workspaces.renderWsChips());
  await page.click('#wsMenuBtn');
  const chip = (id: string) => page.locator(`#wsList [data-id="${id}"]`);
  async function choose(id: string, name: string): Promise<void> {
    await chip(id).click({ button: 'right' });
    await page.getByRole('menuitem', { name }).click();
  }
  async function dragTo(id: string, onto: string, y: number): Promise<void> {
    await chip(id).hover();
    await page.mouse.down();
    const box = await chip(onto).boundingBox();
    for (const x of [40, 41, 42]) await page.mouse.move(Number(box?.x) + x, Number(box?.y) + y);
    await page.waitForSelector('.dragging');
  }
  return {
    ...opened,
    chip,
    choose,
    dragTo,
    shown: () => page.locator('.ws-name').allTextContents(),
    stored: () =>
      page.evaluate(() => JSON.parse(localStorage.workspaces ?? '[]').map(({ name }: Workspace) => name) as string[]),
  };
}

const replaceList = ({ inside }: Pick<ChatPage, 'inside'>, list: Workspace[]) =>
  inside.evaluate(({ workspaces }, list) => {
    workspaces.workspaceState.WORKSPACES = list;
    workspaces.renderWsChips();
  }, list);

test.each([
  ['  <b>Nuevo</b> ', 'Enter', '<b>Nuevo</b>'],
  ['   ', 'Enter', 'b'],
  ['Nuevo', 'Escape', 'b'],
])('%j and %s in the name field leave the name %j', async (text, key, name) => {
  const { page, choose, stored } = await openMenu();
  await page.keyboard.type('b');
  await choose('b', 'Renombrar');
  await page.keyboard.type(text);
  await page.keyboard.press(key);
  expect([await stored(), await page.textContent('.ws-chip:focus')]).toEqual([['a', name, 'c'], name]);
});

test('a click on another chip keeps the new name and opens that workspace', async () => {
  const { page, api, chip, stored } = await openMenu();
  await page.keyboard.press('Escape');
  await api.emit('onWsAction', 'rename');
  await page.keyboard.type('Tienda');
  await chip('c').click();
  expect([await stored(), await page.textContent('#wsInView')]).toEqual([['Tienda', 'b', 'c'], 'c']);
});

test('a list that is replaced during a rename loses neither what is typed nor what came', async () => {
  const { page, inside, choose, stored } = await openMenu();
  await choose('b', 'Renombrar');
  await page.keyboard.type('Tal');
  await replaceList({ inside }, [space('b'), space('d'), space('a')]);
  await inside.evaluate(({ workspaces }) => workspaces.buildWsInBackground('d'));
  await page.keyboard.type('ler\n');
  expect(await stored()).toEqual(['Taller', 'd', 'a']);

  await choose('d', 'Renombrar');
  await replaceList({ inside }, [space('a'), space('d', { name: 'De fuera' })]);
  await page.keyboard.press('Enter');
  expect(await stored()).toEqual(['a', 'De fuera']);

  await choose('d', 'Renombrar');
  await page.keyboard.type('Tarde');
  await replaceList({ inside }, [space('a')]);
  expect([await stored(), await page.locator('#wsSearch:focus').count()]).toEqual([['a'], 1]);
});

test('a drag makes the order that is shown the order of the list, for good', async () => {
  const { page, dragTo, shown, stored } = await openMenu([space('a'), space('b'), space('c', { shared: true })]);
  await dragTo('c', 'b', 28);
  expect(await shown()).toEqual(['a', 'b', 'c']);
  await page.mouse.up();
  await dragTo('b', 'a', 4);
  await page.mouse.up();
  await expect.poll(stored).toEqual(['b', 'a', 'c']);
  expect([await shown(), await page.locator('.dragging').count()]).toEqual([['b', 'a', 'c'], 0]);
  expect(await page.textContent('#wsInView')).toBe('a');
});

test('a cancelled drag changes nothing; a list that is replaced during one keeps both changes', async () => {
  const { page, inside, chip, dragTo, shown, stored } = await openMenu();
  await dragTo('c', 'a', 4);
  await chip('c').dispatchEvent('zuv:web-drag-cancel');
  await page.mouse.up();
  expect([await shown(), await page.evaluate(() => localStorage.getItem('wsUserOrder'))]).toEqual([
    ['a', 'b', 'c'],
    null,
  ]);

  await dragTo('c', 'a', 4);
  await replaceList({ inside }, [space('d'), space('a', { name: 'A' }), space('c')]);
  await page.mouse.up();
  await expect.poll(stored).toEqual(['c', 'A', 'd']);
  expect(await shown()).toEqual(['c', 'A', 'd']);
});

test('the keyboard moves a chip past hidden ones, and opens its menu', async () => {
  const { page, stored } = await openMenu([space('xa'), space('b'), space('xc', { shareId: 's' })]);
  await page.keyboard.type('x');
  for (const key of ['ArrowUp', 'Alt+Shift+ArrowUp', 'Alt+Shift+ArrowUp', 'Shift+F10']) await page.keyboard.press(key);
  expect(await stored()).toEqual(['xc', 'xa', 'b']);
  expect(await page.locator('.ws-ctx button').allTextContents()).toEqual([
    'Nuevo espacio de trabajo',
    'Renombrar',
    'Compartir espacio de trabajo con otra persona…',
    'Eliminar espacio de trabajo',
  ]);
  await page.keyboard.press('Escape');
  expect(await page.textContent('.ws-chip:focus .ws-name')).toBe('xc');
  for (const key of ['ContextMenu', 'ArrowUp', 'Enter']) await page.keyboard.press(key);
  expect(await page.textContent('#confirmText')).toContain('“xc”');
  await page.keyboard.press('Escape');
  expect(await page.locator('textarea:focus').count()).toBe(1);
});

test('the menus hand a workspace to its neighbours, but not from behind a dialog or the sign-in', async () => {
  const { page, api, inside, choose } = await openMenu();
  const asked = await inside.evaluateHandle(({ app }) => {
    const asked: string[] = [];
    const note = (...words: string[]) => asked.push(words.join(' '));
    Object.assign(app.neighbours.share, { shareProject: note });
    Object.assign(app.neighbours.managerView, { showList: note });
    return asked;
  });
  await choose('b', 'Compartir espacio de trabajo…');
  expect(await page.isVisible('#wsMenu')).toBe(false);
  await page.click('#wsMenuBtn', { button: 'right' });
  await page.getByRole('menuitem', { name: 'Compartir' }).click();
  for (const action of ['vault', 'delete', 'loops']) await api.emit('onWsAction', action);
  await page.click('#confirmCancel');

  await inside.evaluate(({ workspaces }) => workspaces.openDashWsCtx(50, 50, 'c'));
  await page.getByRole('menuitem', { name: 'Ocultar espacio' }).click();
  expect(await page.evaluate(() => JSON.parse(localStorage.workspaces)[2].dashHidden)).toBe(true);

  await inside.evaluate(({ ui, conversations }) => ui.hide(conversations.chatView()));
  for (const action of ['skills', 'delete']) await api.emit('onWsAction', action);
  expect([await asked.jsonValue(), await page.isVisible('#confirmClose')]).toEqual([['b', 'a', 'vault a'], false]);
});
