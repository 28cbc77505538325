import { expect, test } from 'vitest';
import { type ChatPage, chatPages, OTHER_FOLDER, queued, talk } from '../../../../test/chat-page.ts';
import type { ChatPanel } from '../panels/panel.ts';

const open = chatPages();

const THEIRS = [
  { _mid: 'm1', role: 'user' as const, content: 'De ella', ts: 1, _shared: true },
  { _mid: 'm2', role: 'assistant' as const, content: 'De su agente', ts: 2, _shared: true },
];

const takeIn = ({ inside }: ChatPage, convId: string) =>
  inside.evaluateHandle(({ conversations }, [id, messages]) => ({ taken: conversations.takeIn(id, messages) }), [
    convId,
    THEIRS,
  ] as const);

test('what the other person says comes below, and disturbs neither reading, nor writing, nor what waits', async () => {
  const chat = await open();
  const { page, inside, load } = chat;
  await load(0, 'a', talk(...Array.from({ length: 100 }, (_, at) => `m${at}`)));
  await inside.evaluate(({ conversations }, msg) => {
    const panel = conversations.chatState.panels[0] as ChatPanel;
    // So that it goes on waiting.
    panel._userStopped = 1;
    panel.queue.push({ msg, el: null });
    conversations.drawQueue(panel);
    Object.assign(window, { historyBefore: panel.history });
  }, queued('En cola'));
  await page.fill('textarea', 'A medias');
  const list = page.locator('.messages');
  await list.evaluate((element) => {
    element.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }));
    element.scrollTop = 300;
    getSelection()?.selectAllChildren(element.children[8] as Element);
  });
  const place = () => list.evaluate(({ scrollTop }) => [scrollTop, String(getSelection())]);
  await expect.poll(async () => (await place())[0]).toBe(300);
  const before = await place();

  expect(await (await takeIn(chat, 'a')).evaluate(({ taken }) => taken)).toBe(true);
  expect([await place(), await page.inputValue('textarea')]).toEqual([before, 'A medias']);
  const last = await page.locator('.messages > *').evaluateAll((all) => all.slice(-3).map((el) => el.className));
  expect(last).toEqual(['msg user from-peer', 'msg assistant from-peer', expect.stringContaining('queued')]);
  // A turn would take another list for another chat.
  expect(
    await inside.evaluate(({ conversations }) => {
      const { history } = conversations.chatState.panels[0] as ChatPanel;
      return [history === Reflect.get(window, 'historyBefore'), history.length];
    }),
  ).toEqual([true, 102]);
  expect((await chat.saves()).at(-1)).toContain('m99,De ella,De su agente');
});

test.each([true, false])(
  'hundreds at once stop the page neither at the end of a chat nor further up (%s)',
  async (follows) => {
    const chat = await open();
    await chat.load(0, 'a', talk(...Array.from({ length: 40 }, (_, at) => `m${at}`)));
    const list = chat.page.locator('.messages');
    if (!follows) await list.evaluate((element) => element.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 })));
    if (!follows) await list.evaluate((element) => element.scrollTo(0, 100));
    const seen = await chat.inside.evaluate(async ({ conversations }, follows) => {
      const panel = conversations.chatState.panels[0] as ChatPanel;
      panel.stick = follows;
      const before = panel.messages.childElementCount;
      const messages = Array.from({ length: 200 }, (_, at) => ({
        _mid: `${at}`,
        role: 'user' as const,
        content: 'De ella',
        _shared: true,
      }));
      const work = conversations.takeIn('a', messages);
      const drawnAtOnce = panel.messages.childElementCount - before;
      return [drawnAtOnce <= 5, await work, panel.history.length];
    }, follows);
    expect(seen).toEqual([true, true, 240]);
    if (!follows) expect(await list.evaluate(({ scrollTop }) => scrollTop)).toBe(100);
    expect((await chat.saves()).at(-1)?.split(',')).toHaveLength(240);
  },
);

test('the names of messages count only once they are on disk, however often that fails', async () => {
  const chat = await open(['a']);
  const name = () =>
    chat.inside.evaluate(async ({ conversations }) => {
      const named = await conversations.amendChat('a', ([first]) => {
        if (!first || first._mid) return false;
        first._mid = 'm1';
        return true;
      });
      return named?.[0]?._mid;
    });
  await chat.api.always('convUpsertSync', { ok: false });
  expect([await name(), await name()]).toEqual([undefined, undefined]);
  await chat.api.always('convUpsertSync', { ok: true });
  expect([await name(), await name()]).toEqual(['m1', 'm1']);
  expect(await chat.api.calls('convUpsertSync')).toHaveLength(3);
});

test.each([
  ['at work', { busy: true }],
  ['that takes another chat', { _layoutConvId: 'b' }],
  ['that is still read', { _hydrating: true }],
])('a chat in a panel %s is left as it is', async (_, fields) => {
  const chat = await open(['a']);
  await chat.set(0, fields);
  expect(await (await takeIn(chat, 'a')).evaluate(({ taken }) => taken)).toBe(false);
  expect(await chat.panels()).toEqual([expect.stringContaining('Hola,Hecho')]);
  expect(await chat.saves()).toEqual([]);
});

test('a closed chat gets it on disk, and whoever opens the chat meanwhile sees it', async () => {
  const chat = await open();
  const { api, inside } = chat;
  await api.hold('convUpsertSync');
  const work = await takeIn(chat, 'a');
  await api.answer('convGet', talk('Hola'));
  await expect.poll(async () => (await api.calls('convUpsertSync')).length).toBe(1);
  const outcome = await chat.startLoad(0, 'a');
  expect(await api.calls('convGet')).toHaveLength(1);
  await api.answer('convUpsertSync', { ok: true });
  expect(await work.evaluate(({ taken }) => taken)).toBe(true);
  await expect.poll(async () => (await api.calls('convGet')).length).toBe(2);
  const [[saved] = []] = await api.calls('convUpsertSync');
  await api.answer('convGet', (saved as { messages: object[] }).messages);
  await outcome();
  expect(await chat.panels()).toEqual(['a: Hola,De ella,De su agente']);
  expect(await inside.evaluate(({ conversations }) => conversations.convOf('a')?.updatedAt)).toBeGreaterThan(1);
});

test('a chat that is opened while it is read stays as it is stored', async () => {
  const chat = await open();
  const work = await takeIn(chat, 'a');
  const outcome = await chat.startLoad(0, 'a');
  await chat.api.answer('convGet', talk('Hola'));
  expect(await work.evaluate(({ taken }) => taken)).toBe(false);
  await chat.api.answer('convGet', talk('Hola'));
  await outcome();
  expect([await chat.panels(), await chat.api.calls('convUpsertSync')]).toEqual([['a: Hola'], []]);
});

test('a received chat stands in every history, and belongs to the workspace in which it is opened', async () => {
  const chat = await open({
    panels: ['a'],
    chats: [{ id: 'a' }, { id: 'theirs', folder: null, sharedClone: true, updatedAt: 9 }],
  });
  const listed = () =>
    chat.inside.evaluate(({ conversations }) => conversations.convsInHistoryScope().map(({ id }) => id));
  expect(await listed()).toEqual(['a', 'theirs']);
  await chat.enter('w2');
  expect(await listed()).toEqual(['theirs']);
  await chat.inside.evaluate(({ conversations }) => void conversations.openConvFromSearch({ id: 'theirs' }));
  await expect.poll(async () => (await chat.savedIndex()).find(({ id }) => id === 'theirs')?.folder).toBe(OTHER_FOLDER);
  await chat.enter('w1');
  expect(await listed()).toEqual(['a']);
});
