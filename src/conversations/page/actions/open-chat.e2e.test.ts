import { expect, test } from 'vitest';
import { CHATS, chatPages, OTHER_FOLDER, talk } from '../../../../test/chat-page.ts';

const openPage = chatPages();

async function open(...scene: Parameters<typeof openPage>) {
  const opened = await openPage(...scene);
  const { page, inside } = opened;
  return {
    ...opened,
    async openFromHistory(title: string) {
      await page.click('#historyBtn');
      await page.locator('.history-title', { hasText: title }).click();
      await page.waitForSelector(`textarea[placeholder="${title}"]:focus`);
    },
    drafts: () =>
      inside.evaluate(({ conversations }) =>
        conversations.chatState.panels.map(({ convId, input, attachments }) =>
          [convId, input.value, ...attachments.map(({ name }) => name)].filter(Boolean).join(': '),
        ),
      ),
  };
}

test('a draft stays with its chat when another takes the panel, and the undo key brings both back', async () => {
  const { page, inside, openFromHistory, drafts } = await open(['a']);
  await page.keyboard.type('para a');
  await inside.evaluate(({ conversations: { chatState } }) =>
    chatState.panels[0]?.attachments.push({ name: 'a.txt', path: '/a.txt' }),
  );
  await openFromHistory('b');
  expect([await drafts(), await page.locator('.attach-chip').count()]).toEqual([['b'], 0]);
  await page.keyboard.type('para b');
  await openFromHistory('c');
  for (const expected of ['b: para b', 'a: para a: a.txt']) {
    await page.keyboard.press('Control+z');
    await expect.poll(drafts).toEqual([expected]);
  }
  await openFromHistory('b');
  expect(await drafts()).toEqual(['b: para b']);
});

test('the undo key, pressed again before the chat has loaded, goes on in the same panel', async () => {
  const { page, api, openFromHistory, drafts } = await open(['a']);
  await page.keyboard.type('para a');
  await openFromHistory('b');
  await openFromHistory('c');
  await page.evaluate(() => Reflect.get(window, 'fakeAnswers').delete('convGet'));
  for (let count = 0; count < 2; count++) await page.keyboard.press('Control+z');
  for (let count = 0; count < 2; count++) await api.answer('convGet', []);
  await expect.poll(drafts).toEqual(['a: para a']);
});

test('the undo key takes the panel back from a chat that rests, and from no other one', async () => {
  const { page, api, load, panels } = await open({ panels: 2, resumes: true });
  await load(0, 'a', talk('a1', 'a2'));
  await load(1, 'c', talk('c1', 'c2'));
  await load(0, 'b', talk('Borra los informes viejos'));
  await page.keyboard.press('Control+z');
  await api.answer('convGet', talk('a1', 'a2'));
  await expect.poll(panels).toEqual(['a: a1,a2', 'c: c1,c2']);
});

test('an empty panel is taken first, and one with words for a new chat never', async () => {
  const { page, openFromHistory, drafts } = await open(['a', null, null]);
  await page.fill('textarea >> nth=2', 'nuevo');
  await openFromHistory('b');
  expect(await drafts()).toEqual(['a', 'b', 'nuevo']);
  await page.focus('textarea >> nth=2');
  await openFromHistory('c');
  expect(await drafts()).toEqual(['c', 'b', 'nuevo']);
});

test('a chat in which the user has gone on keeps its panel when the replaced one comes back', async () => {
  const { page, inside, openFromHistory, inView } = await open(['a']);
  await openFromHistory('b');
  await inside.evaluate(async ({ conversations: { chatState, persistConversation } }) => {
    chatState.panels[0]?.history.push({ role: 'user', content: 'Sigo' });
    await persistConversation(chatState.panels[0] as never);
  });
  await page.keyboard.press('Control+z');
  await expect.poll(inView).toEqual(['a', 'b']);
});

test('a chat whose workspace was deleted stands in every history, and goes to the one that opens it', async () => {
  const opened = await open({ panels: ['a', null], chats: [...CHATS, { id: 'suelto', folder: null }] });
  const { page, inside, openFromHistory, savedIndex } = opened;
  const scope = (wsId: string) =>
    inside.evaluate(({ conversations, workspaces }, id) => {
      workspaces.openWorkspace(id);
      return conversations.convsInHistoryScope().map((chat) => chat.id);
    }, wsId);
  expect([await scope('w2'), await scope('w3')]).toEqual([['d'], ['suelto']]);
  await inside.evaluate(({ workspaces }) => workspaces.deleteWorkspace('w3', false));
  expect([await scope('w1'), await scope('w2')]).toEqual([
    ['a', 'b', 'c', 'suelto'],
    ['d', 'suelto'],
  ]);
  await openFromHistory('suelto');
  await expect.poll(async () => (await savedIndex()).find(({ id }) => id === 'suelto')?.folder).toBe(OTHER_FOLDER);
  expect(await scope('w1')).toEqual(['a', 'b', 'c']);
  expect(await page.locator('#toast').isVisible()).toBe(false);
});
