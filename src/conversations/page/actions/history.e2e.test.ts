import { expect, test } from 'vitest';
import { CHATS, chatPages } from '../../../../test/chat-page.ts';
import { playView } from '../../../../test/views.ts';

const openPage = chatPages();

async function open(...scene: Parameters<typeof openPage>) {
  const opened = await openPage(...scene);
  const { page } = opened;
  await page.click('#historyBtn');
  const row = (title: string) => page.locator('.history-item', { has: page.getByText(title, { exact: true }) });
  return {
    ...opened,
    row,
    titles: () => page.locator('.history-title, #historyItems .empty').allTextContents(),
    focused: () =>
      page.evaluate(() => {
        const { id, title, placeholder } = document.activeElement as HTMLInputElement;
        return id || title || placeholder;
      }),
    async use(title: string, tool: 'rename' | 'delete') {
      await row(title).hover();
      await row(title).locator(`.history-${tool}`).click();
    },
  };
}

test('it lists the workspace in view, and everything in the manager view', async () => {
  const hostile = '<img src=x onerror="x">';
  const { page, inside, titles } = await open({
    panels: ['a'],
    chats: [...CHATS, { id: '__proto__', title: hostile, updatedAt: 9 }, { id: 'e', title: {} as never }],
  });
  expect(await titles()).toEqual([hostile, 'a', 'b', 'c', 'Nuevo chat']);
  await page.keyboard.type('d');
  expect(await titles()).toEqual(['Sin resultados']);
  await playView({ inside }, 'zuv');
  await inside.evaluate(({ conversations }) => conversations.buildHistory());
  expect(await titles()).toEqual(['d']);
  await page.click('.brandlabel');
  expect(await page.isVisible('#historyList')).toBe(false);

  await inside.evaluate(({ conversations }) => conversations.chatState.conversations.splice(0));
  await page.click('#historyBtn');
  expect(await titles()).toEqual(['Aún no hay chats']);
});

test('of 5,000 chats it draws a slice, more on the way down, and searches them all', async () => {
  const many = Array.from({ length: 5000 }, (_, n) => ({ id: `n${n}`, updatedAt: 9000 - n }));
  const { page, titles, focused } = await open({ panels: ['a'], chats: [...CHATS, ...many] });
  const first = (await titles()).length;
  expect(first).toBeLessThan(100);
  await page.keyboard.press('ArrowUp');
  await expect.poll(async () => (await titles()).length).toBeGreaterThan(first);
  await page.keyboard.press('ArrowDown');
  expect(await focused()).toBe(`n${first}`);
  await page.fill('#historySearch', 'n4999');
  expect(await titles()).toEqual(['n4999']);
});

test('by keyboard: rename, cancel a rename, delete, open', async () => {
  const { page, api, titles, focused, inView, savedIndex } = await open(['a', 'b']);
  const press = async (keys: string) => {
    for (const key of keys.split(' ')) await page.keyboard.press(key);
  };
  await press('ArrowDown Tab Enter X Enter');
  expect((await savedIndex())[0]).toMatchObject({ title: 'X', titleCustom: true });
  await press('Tab Enter Y Escape Tab Enter Space Enter');
  expect([await titles(), await focused()]).toEqual([['X', 'b', 'c'], 'X']);
  expect(await api.calls('convSaveMeta')).toHaveLength(1);

  await press('Tab ArrowDown Tab Tab Enter Tab Enter');
  expect([await titles(), await focused(), await inView()]).toEqual([['X', 'c'], 'c', ['a']]);
  await press('Enter');
  await expect.poll(inView).toEqual(['c']);
  expect(await focused()).toBe('c');

  await page.press('#historyBtn', 'Enter');
  await press('Tab Enter Escape');
  expect(await focused()).toBe('historyOpts');
  await press('Escape');
  expect([await focused(), await page.isVisible('#historyList')]).toEqual(['historyBtn', false]);
});

test('the list closes when Tab leaves it', async () => {
  const { page } = await open(['a']);
  for (const key of ['ArrowUp', 'Tab', 'Tab', 'Tab']) await page.keyboard.press(key);
  await expect.poll(() => page.isVisible('#historyList')).toBe(false);
});

test('a rename outlives a rebuild, and the click that ends it still counts', async () => {
  const { page, inside, use, titles } = await open(['a']);
  await use('c', 'rename');
  await page.keyboard.type('Pla');
  expect(await page.locator('#historyItems :has(> input) > button:visible').count()).toBe(0);
  await inside.evaluate(({ conversations: { convOf, buildHistory } }) => {
    Object.assign(convOf('c') ?? {}, { updatedAt: 9 });
    buildHistory();
    Object.assign(convOf('c') ?? {}, { updatedAt: 1 });
  });
  await page.keyboard.type('n');
  await use('b', 'delete');
  await page.click('#confirmYes');
  expect(await titles()).toEqual(['a', 'Plan']);
  expect(await page.isVisible('#historyList')).toBe(true);
});

test.each([
  ['already shown', 'a', 'w1', ['a', 'b'], 2],
  ['of this workspace', 'c', 'w1', ['a', 'c'], 3],
  ['of another workspace', 'd', 'w2', ['d'], 3],
  ['of no workspace', 'lost', 'w1', ['a', 'b', 'lost'], 3],
])('a chat that is %s opens where it belongs', async (_, title, wsId, chats, loads) => {
  const { page, api, inside, row, inView } = await open({
    panels: ['a', 'b'],
    chats: [...CHATS, { id: 'lost', folder: '/data/gone' }],
  });
  await playView({ inside }, 'zuv');
  await inside.evaluate(({ conversations }) => conversations.buildHistory());
  await row(title).click();
  await page.waitForSelector(`.panel-spotlight textarea[placeholder="${title}"]:focus`);
  expect(await inside.evaluate(({ workspaces }) => workspaces.workspaceState.activeWsId)).toBe(wsId);
  expect(await inView()).toEqual(chats);
  expect(await api.calls('convGet')).toHaveLength(loads);
});

test('an open list follows the workspace in view', async () => {
  const { inside, titles } = await open(['a']);
  await inside.evaluate(({ workspaces }) => workspaces.openWorkspace('w2'));
  expect(await titles()).toEqual(['d']);
});

test('a chat of a workspace that is not built yet opens among its other chats', async () => {
  const { inside, inView } = await openPage([]);
  await inside.evaluate(async ({ conversations, workspaces }) => {
    workspaces.activeWs()?.panels.push('a', 'b');
    await conversations.openConvFromSearch({ id: 'b', folder: '/data/uno' });
  });
  await expect.poll(inView).toEqual(['a', 'b']);
});

test('a chat does not open in a workspace that the user went to meanwhile', async () => {
  const { inside, inView } = await openPage({ panels: ['a'], chats: [...CHATS, { id: 'e', folder: '/data/dos' }] });
  await inside.evaluate(async ({ conversations, workspaces }) => {
    const opening = conversations.openConvFromSearch({ id: 'e', folder: '/data/dos' });
    workspaces.openWorkspace('w1');
    await opening;
  });
  expect(await inView()).toEqual(['a']);
});

test('a row can be dragged onto a panel', async () => {
  const { page, inside, row, panel, inView } = await open([null, 'a']);
  await row('c').dragTo(panel(0));
  await expect.poll(inView).toEqual(['c', 'a']);
  expect(await inside.evaluate(({ conversations }) => conversations.chatState.dragConvId)).toBeNull();
  expect(await page.locator('.drop-target').count()).toBe(0);
});
