import { expect, test } from 'vitest';
import { type ChatScene, chatPages, TWO_SPACES, talk } from '../../../../test/chat-page.ts';
import { playView } from '../../../../test/views.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';

const open = chatPages();

const filler = (count: number) => Array.from({ length: count }, (_, at) => `mensaje ${at}`);

async function finding(texts: string[], scene?: ChatScene) {
  const opened = await open(scene);
  const { page, inside, load } = opened;
  await load(0, 'a', talk(...texts));
  await page.locator('textarea').first().focus();
  await page.keyboard.press('Control+f');
  return {
    ...opened,
    panel: await inside.evaluateHandle(({ conversations }) => conversations.chatState.panels[0] as ChatPanel),
    type: (query: string) => page.fill('#findInput', query),
    reads: (counter: string) => expect.poll(() => page.textContent('#findCount'), { timeout: 20_000 }).toBe(counter),
    marks: () => page.locator('.find-hit').allTextContents(),
    /** The text around the current match, if nothing covers it and it is in view. In one step: a new count renews the marks. */
    current: () =>
      page.evaluate(() => {
        const mark = document.querySelector('.find-hit.current');
        const { x, y, width, height } = mark?.getBoundingClientRect() ?? new DOMRect();
        return document.elementFromPoint(x + width / 2, y + height / 2) === mark && mark?.parentElement?.textContent;
      }),
  };
}

test('matches are marked and stepped through in a circle, and closing leaves the chat as it was', async () => {
  const { page, type, reads, marks, current } = await finding(['Gato y gato', 'un ga**to**, un `gato`\n```\nx\n```']);
  const html = await page.innerHTML('.messages');
  const text = await page.locator('.msg-text').evaluateHandle((element) => element.firstChild);
  await type('gato');
  await reads('1/3');
  expect([await marks(), await current()]).toEqual([['Gato', 'gato', 'gato'], 'Gato y gato']);
  await page.keyboard.press('Shift+Enter');
  await reads('3/3');
  await page.keyboard.press('Enter');
  await page.click('#findNext');
  await reads('2/3');
  await page.click('#findPrev');
  await reads('1/3');
  for (const query of ['', '📋']) {
    await type(query);
    await reads('No matches');
    expect(await marks()).toEqual([]);
  }
  await type('g');
  await page.keyboard.press('Escape');
  expect([await page.isVisible('#findBar'), await page.innerHTML('.messages')]).toEqual([false, html]);
  expect(await text.evaluate((node) => node?.isConnected && node.textContent)).toBe('Gato y gato');
  expect(await page.locator('textarea:focus').count()).toBe(1);
});

test('messages that are not drawn are found, and none of those in between drawn', async () => {
  const texts = filler(500).with(200, 'una aguja').with(490, 'otra aguja');
  const { page, type, reads, current } = await finding(texts);
  await page.evaluate(() => {
    const field = document.getElementById('findInput') as HTMLInputElement;
    for (field.value of ['a', 'otra']) field.dispatchEvent(new Event('input'));
  });
  await reads('1/1');
  expect(await page.locator('.msg').count()).toBe(30);
  await type('aguja');
  await reads('1/2');
  expect(await current()).toBe('una aguja');
  expect(await page.locator('.msg').count()).toBeLessThan(150);
  await page.keyboard.press('Enter');
  await reads('2/2');
  expect(await current()).toBe('otra aguja');
  await page.keyboard.press('Enter');
  await reads('1/2');
  expect(await current()).toBe('una aguja');
});

test('of a message that is not drawn, just what it will show counts', async () => {
  const { page, inside, panel, load, type, reads } = await finding([]);
  await inside.evaluate(({ app, ui }) => {
    app.neighbours.board.kbEmbedEl = (id) => ui.create('div', {}, `aguja ${id}`, ui.create('b', {}, 'aguja'));
  });
  const reply = (content: string, more = {}) => ({ role: 'assistant', content, ...more });
  const user = (content: string, more = {}) => ({ role: 'user', content, ...more });
  const kinds = [
    user('una Aguja **aguja**', { ts: 5 }),
    user('hola aguja', { text: 'hola', attachments: [{ name: 'aguja.png' }, { name: 'aguja.txt' }] }),
    user('aguja', { kbCard: 'k1' }),
    user('aguja', { _hidden: true }),
    reply('**aguja**s, ag**uja**, [aguja](https://a.b/aguja), `/tmp/aguja` <i>aguja</i> &amp;', {
      ts: 1_760_000_000_000,
    }),
    reply('```ts\naguja: "a < b"\n```\n1. aguja\n\n| aguja | b |\n|---|---|\n| 1 | aguja |'),
    reply('@@ZUV:AGUJA@@ la aguja'),
    reply('@@ZUV:AGUJA@@'),
    reply('hecho', { worked: '5m', tokens: 818, appSummary: 'la aguja', appRk: 'a|1' }),
    reply('hecho', { appActions: ['aguja', 'otra aguja'], appSoloRegistro: true }),
    reply('⟦COMPACT_NOTE⟧ aguja'),
    reply('⟦USAGE_NOTE⟧aguja␟aguja'),
    reply('aguja', { _system: true }),
  ];
  const queries = ['aguja', ' ', ':', '—', 'a'];
  await load(0, 'b', kinds);
  const drawn = await inside.evaluate(
    ({ find }, [{ messages }, queries]) => queries.map((query) => find.highlightFind(messages, query).length),
    [panel, queries] as const,
  );
  await load(0, 'c', [...kinds, ...talk(...Array.from({ length: 90 }, () => '.'))]);
  await page.keyboard.press('Control+f');
  for (const [at, query] of queries.entries()) {
    await type(query);
    await reads(`1/${drawn[at]}`);
  }
});

test('a match that was found stays in view after the find, until the chat goes back to its end', async () => {
  const texts = filler(200).with(3, 'una aguja');
  const { page, type, reads } = await finding(texts);
  const drawn = () => page.locator('.msg > :is(.md, .msg-text)').filter({ visible: true }).allTextContents();
  for (const _ of ['first', 'again']) {
    await type('aguja');
    await reads('1/1');
    await page.keyboard.press('Escape');
    const stretch = await drawn();
    expect(stretch).toEqual(texts.slice(0, stretch.length));
    await page.keyboard.press('Control+ArrowDown');
    await expect.poll(drawn).toEqual(texts.slice(-30));
    await page.keyboard.press('Control+f');
  }
});

test('right after a switch of workspace, messages out of view count; a chat left at its end follows', async () => {
  const texts = filler(30).with(0, 'aguja uno').with(29, 'aguja dos');
  const { page, inside, panel, enter, reads, current } = await finding(texts, { spaces: TWO_SPACES });
  await enter('w2');
  await inside.evaluate(({ find, workspaces }, panel) => {
    workspaces.openWorkspace('w1');
    find.findInPanel(panel, 'aguja');
  }, panel);
  await reads('1/2');
  expect(await current()).toBe('aguja uno');
  await page.keyboard.press('Enter');
  await enter('w2');
  await page.waitForSelector('#findBar', { state: 'hidden' });
  expect(await panel.evaluate(({ stick }) => stick)).toBe(true);
});

test('a flood of matches is counted whole, and each can be reached', async () => {
  const { page, type, reads, current } = await finding(filler(200).map((text) => `${text} ${'z '.repeat(100)}`));
  await type('z');
  await reads('1/20000');
  expect(await current()).toContain('mensaje 0 ');
  expect(await page.locator('.find-hit').count()).toBeLessThanOrEqual(2000);
  for (const _ of [1, 2]) await page.keyboard.press('Shift+Enter');
  await reads('19999/20000');
  expect(await current()).toContain('mensaje 199 ');
});

test('a word that the chat holds but does not show is not denied', async () => {
  const { type, reads } = await finding([`${'x '.repeat(60_000)}aguja`]);
  await type('aguja');
  await reads('En texto oculto');
});

test('the count follows a chat that goes on, and the view stays on the match', async () => {
  const texts = filler(90).with(0, 'aguja uno').with(82, 'aguja dos');
  const { page, inside, panel, type, reads, current } = await finding(texts);
  await type('aguja');
  await page.keyboard.press('Enter');
  await reads('2/2');
  const top = () => panel.evaluate(({ messages }) => messages.scrollTop);
  const before = await top();
  await inside.evaluate(async ({ chat }, panel) => {
    chat.showStatus(panel);
    chat.setStatusSummary(panel.statusEl as HTMLElement, 'busco la aguja');
    await new Promise(requestAnimationFrame);
    panel.history.push({ role: 'assistant', content: 'aguja tres' });
    chat.addMsg(panel, 'assistant', 'aguja tres');
  }, panel);
  await reads('2/3');
  expect([await current(), await top()]).toEqual(['aguja dos', before]);

  await inside.evaluate(({ conversations, find }, panel) => {
    conversations.renderConversation(panel, panel.history);
    find.gotoHit(-1);
  }, panel);
  await reads('1/3');
  expect(await current()).toBe('aguja uno');
});

test('a chat that is left at its end follows again, and a selection outlasts the marks', async () => {
  const { page, panel, type, reads } = await finding(['una aguja fina']);
  await type('aguja');
  await reads('1/1');
  await page.focus('.messages');
  await page.locator('.find-hit').evaluate((mark) => {
    getSelection()?.setBaseAndExtent(mark.firstChild as Node, 2, mark.nextSibling as Node, 3);
  });
  await page.click('#findClose');
  expect(await page.evaluate(() => String(getSelection()))).toBe('uja fi');
  expect(await panel.evaluate(({ stick }) => stick)).toBe(true);
});

type Finding = Awaited<ReturnType<typeof finding>>;

test.each<[string, (page: Finding) => Promise<unknown>]>([
  ['its panel is closed', ({ act }) => act('closePanel', 0)],
  ['its panel gets another chat', ({ load }) => load(0, 'b', talk('aguja'))],
  ['its workspace is left', ({ enter }) => enter('w2')],
  ['the board covers it', (page) => playView(page, 'board', 'board')],
])('the bar closes when %s', async (cause, change) => {
  const opened = await finding(['aguja', 'Hecho'], { panels: 2, spaces: TWO_SPACES });
  await opened.type('aguja');
  await opened.reads('1/1');
  await change(opened);
  await opened.page.waitForSelector('#findBar', { state: 'hidden' });
  expect(await opened.panel.evaluate(({ messages }) => messages.querySelector('.find-hit'))).toBeNull();
  expect(await opened.page.locator('textarea:focus').count()).toBe(cause.includes('board') ? 0 : 1);
});

test('the key moves the bar to the active chat and leaves no marks behind', async () => {
  const { page, type, marks } = await finding(['aguja'], { panels: 2 });
  await type('aguja');
  await page.locator('textarea').nth(1).focus();
  await page.keyboard.press('Meta+f');
  expect([await marks(), await page.inputValue('#findInput:focus')]).toEqual([[], '']);
  const [bar, list] = [
    await page.locator('#findBar').boundingBox(),
    await page.locator('.messages').nth(1).boundingBox(),
  ];
  expect(Number(bar?.x) + Number(bar?.width) + 8).toBeCloseTo(Number(list?.x) + Number(list?.width), 0);
  expect(Number(bar?.y) - 8).toBeCloseTo(Number(list?.y), 0);
});
