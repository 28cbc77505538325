// The searches that belong to the board, the card editor and the manager's view, which the tests play.
import { expect, test } from 'vitest';
import { chatPages, TWO_SPACES, talk } from '../../../../test/chat-page.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';

const open = chatPages();

const hit = (id: string, more = {}) => ({ id, title: id, folder: '/data/uno', snippet: 'aguja', count: 1, ...more });

async function inManagerView() {
  const opened = await open();
  await opened.inside.evaluate(({ find, conversations: { addView, showView } }) => {
    addView({
      name: 'zuv',
      level: 'ground',
      element: () => document.createElement('div'),
      find: find.openGlobalSearch,
    });
    showView('zuv');
  });
  await opened.page.keyboard.press('Control+f');
  return { ...opened, rows: () => opened.page.locator('#gsResults > *').allTextContents() };
}

test('the search of all chats lists only the answer to the text in its field', async () => {
  const { page, api, rows } = await inManagerView();
  // Both searches are still unanswered here. The answer with b goes to 'ag', which the field no
  // longer holds, so it must list nothing. The next answer belongs to 'aguja', which was sent
  // without its spaces.
  for (const text of ['ag', ' aguja ']) await page.fill('#gsInput', text);
  await api.answer('convSearch', [hit('b')]);
  expect(await rows()).toEqual([]);
  // The null entry is skipped. Title and snippet must arrive as text: read as HTML, the title
  // would give just A and the img nothing.
  await api.answer('convSearch', [null, hit('a', { title: '<b>A</b>', snippet: '<img>', count: 3 })]);
  expect(await rows()).toEqual(['<b>A</b> 3…<img>…']);

  await page.fill('#gsInput', 'x');
  await api.fail('convSearch', 'cut');
  expect(await rows()).toHaveLength(1);
  await page.fill('#gsInput', 'xy');
  await api.answer('convSearch', { ok: false });
  expect(await rows()).toEqual(['No matches']);
  // The blank text empties the list and sends no search, so the calls end with 'z', and the late
  // answer to 'z' is dropped.
  for (const text of ['z', ' ']) await page.fill('#gsInput', text);
  await api.answer('convSearch', [hit('a')]);
  expect([await rows(), (await api.calls('convSearch')).flat()]).toEqual([[], ['ag', 'aguja', 'x', 'xy', 'z']]);
  await page.mouse.click(5, 600);
  expect(await page.isVisible('#gsearch')).toBe(false);
});

test('a row is chosen by keys, and the find waits for a chat that is still loading', async () => {
  const { page, api, startLoad } = await inManagerView();
  await page.clock.install();
  // Leaves the load of chat a unanswered, so that the row chosen below points to a chat that is
  // still on its way.
  await startLoad(0, 'a');
  await page.fill('#gsInput', 'aguja');
  await api.answer('convSearch', [hit('a')]);
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await page.clock.runFor(2000);
  expect([await page.isVisible('#gsearch'), await page.isVisible('#findBar')]).toEqual([false, false]);
  await api.answer('convGet', talk('aguja', 'otra aguja'));
  await page.clock.runFor(400);
  await expect.poll(() => page.textContent('#findCount')).toBe('1/2');
  // The single convGet shows that choosing the row started no second load beside the running one.
  // The :focus in the selector also checks that the field of the bar has the focus.
  expect([await page.inputValue('#findInput:focus'), await api.calls('convGet')]).toEqual(['aguja', [['a']]]);
});

test('of two chats that are opened in quick succession, the later one stays', async () => {
  const chats = ['a', 'b'].map((id) => ({ id, folder: '/data/w2' }));
  const { inside, api, panels } = await open({ chats, spaces: TWO_SPACES });
  await api.always('convGet', talk('hola'));
  await inside.evaluate(async ({ conversations }, chats) => {
    // Neither opening waits for the other. Panels left empty are filtered out below, so the result
    // shows that a took no place beside b.
    await Promise.all(chats.map((chat) => conversations.openConvFromSearch(chat)));
  }, chats);
  expect((await panels()).filter(Boolean)).toEqual(['b: hola']);
});

test("the manager's chat is searched while its view is shown", async () => {
  const { page, inside } = await open();
  const manager = await inside.evaluateHandle(({ chat, conversations, find, ui }) => {
    const messages = document.body.appendChild(ui.create('div', { className: 'messages' }));
    const panel = { messages, input: ui.create('textarea'), stick: true } as unknown as ChatPanel;
    // The hidden message is in the history but is not drawn in the messages element, so 'dedal'
    // can be found only as hidden text.
    const history = () => [{ role: 'user' as const, content: 'dedal', _hidden: true }];
    conversations.addChat({ ...conversations.hostOf(panel), panel, isLive: true, history });
    conversations.addView({
      name: 'zuv',
      level: 'ground',
      element: () => document.createElement('div'),
      chat: () => panel,
    });
    conversations.showView('zuv');
    chat.addMsg(panel, 'assistant', 'aguja y aguja');
    find.openFindInAgent();
    return messages;
  });
  await page.fill('#findInput', 'dedal');
  await page.waitForSelector('#findCount:text-is("En texto oculto")');
  await page.fill('#findInput', 'aguja');
  await page.waitForSelector('#findCount:text-is("1/2")');
  // Leaving the view must close the bar and take its marks out of the messages, which stay in the
  // document.
  await inside.evaluate(({ conversations }) => conversations.showView(conversations.CHATS));
  await page.waitForSelector('#findBar', { state: 'hidden' });
  expect(await manager.$('.find-hit')).toBeNull();
});

test('one Escape closes one thing, and reaches nobody else', async () => {
  const { page, inside } = await open();
  const heard = await inside.evaluateHandle(({ find }) => {
    const keys: string[] = [];
    document.addEventListener('keydown', ({ key }) => keys.push(key));
    find.openKbBoardFilter();
    find.openFindInAgent();
    find.openGlobalSearch();
    return keys;
  });
  // The last one opened closes first: the global search, then the find bar, then the board filter.
  // The fourth Escape finds nothing open, and it is the single one that the listener hears.
  for (const left of [['kbFilterBar', 'findBar'], ['kbFilterBar'], [], []]) {
    await page.keyboard.press('Escape');
    expect(await page.$$eval(':is(.find-bar, .gsearch):not(.hidden)', (all) => all.map(({ id }) => id))).toEqual(left);
  }
  expect(await heard.jsonValue()).toEqual(['Escape']);
});

test('the key opens nothing with other modifiers, behind a dialog or on the sign-in screen', async () => {
  const { page, inside } = await open();
  for (const key of ['Control+Shift+f', 'Control+Alt+f']) await page.keyboard.press(key);
  await inside.evaluate(({ ui }) => ui.showBusy('…'));
  await page.keyboard.press('Control+f');
  await inside.evaluate(({ ui, conversations }) => [ui.hideBusy(), ui.hide(conversations.chatView())]);
  await page.keyboard.press('Control+f');
  // This counts hidden elements too, so the bar was not even built.
  expect(await page.locator('#findBar').count()).toBe(0);
});

test('the board is filtered by title and text, and a card is read again only after it changed', async () => {
  const { page, inside } = await open();
  const board = await inside.evaluateHandle(({ app, conversations, find, ui }) => {
    const cards = [
      { id: '1', title: 'Pan', content: '<b>Harina</b>', updatedAt: 1 },
      { id: '2', title: 'Harina', content: '' },
      { id: '3', title: 'Sal', content: '<harina>' },
    ] as KanbanCard[];
    const read: string[] = [];
    // push returns the new length, which is never 0, so each reading is noted and the text without
    // its tags is returned.
    const kbText = (html: string) => (read.push(html) ? html.replace(/<.*?>/g, '') : '');
    Object.assign(app.neighbours.board, { activeCards: () => cards, kbText });
    conversations.addView({
      name: 'board',
      level: 'board',
      element: () => document.createElement('div'),
      find: find.openKbBoardFilter,
    });
    conversations.showView('board');
    for (const id of '1234') document.body.appendChild(ui.create('div', { className: 'kb-card' }, id)).dataset.id = id;
    return { cards, read };
  });
  const shown = async () => (await page.locator('.kb-card:visible').allTextContents()).join('');
  await page.keyboard.press('Control+f');
  await page.keyboard.type(' HARINA');
  // Card 1 matches by its text and card 2 by its title; in card 3 the word is a tag, which kbText
  // removes. Three readings for seven typed characters show that the texts are kept between keys.
  expect([await shown(), await board.evaluate(({ read }) => read.length)]).toEqual(['12', 3]);
  // With its text changed and its updatedAt raised, card 1 must be read again and drop out, which
  // leaves 2. Reopening keeps the query, now trimmed and in lower case.
  await board.evaluate(({ cards }) => Object.assign(cards[0] ?? {}, { content: '<b>Azúcar</b>', updatedAt: 2 }));
  await inside.evaluate(({ find }) => find.applyKbFilter());
  await page.keyboard.press('Control+f');
  expect([await shown(), await page.inputValue('#kbFilterInput')]).toEqual(['2', 'harina']);
  await page.click('#kbFilterClose');
  expect(await shown()).toBe('1234');
});

test('marks in a card reach neither its save nor what is typed into it', async () => {
  const { page, inside } = await open();
  // One mark belongs to the card itself and one paragraph is hidden: the first must survive the
  // cleaning, and the second must not be searched.
  const innerHTML = '<p>una aguja <mark>fina</mark></p><p hidden="">aguja</p><p>aguja</p>';
  const content = await inside.evaluateHandle(({ conversations, find, ui }, innerHTML) => {
    conversations.addView({
      name: 'card',
      level: 'card',
      element: () => document.createElement('div'),
      find: find.openFindInKbCard,
    });
    conversations.showView('card');
    return document.body.appendChild(ui.create('div', { id: 'kbEdContent', contentEditable: 'true', innerHTML }));
  }, innerHTML);
  const counter = () => page.textContent('#findCount');
  // Letter case does not count: there are four in 'una aguja fina' and two in the last paragraph.
  // The hidden one would make it eight.
  expect(await inside.evaluate(({ find }, content) => find.highlightFind(content, 'A').length, content)).toBe(6);
  await page.keyboard.press('Control+f');
  await page.keyboard.type('aguja');
  await expect.poll(counter).toBe('1/2');
  expect(await inside.evaluate(({ find }, content) => find.htmlWithoutFindMarks(content), content)).toBe(innerHTML);

  await page.locator('.find-hit.current').evaluate((mark) => getSelection()?.collapse(mark.firstChild, 2));
  await page.keyboard.type('--');
  await expect.poll(counter).toBe('1/1');
  // replace changes the first occurrence only, the one typed into. No find marks are in the
  // content now, although the count is 1/1; the step to the next hit marks it again.
  expect(await content.innerHTML()).toBe(innerHTML.replace('aguja', 'ag--uja'));
  await page.click('#findNext');
  await page.waitForSelector('p:last-child > .find-hit.current');
});
