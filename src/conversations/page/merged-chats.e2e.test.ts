import { expect, test } from 'vitest';
import { chatPages, talk } from '../../../test/chat-page.ts';
import type { MergedChats } from '../channels.ts';
import type { ConversationIndexEntry } from '../records.ts';

const open = chatPages();

const A = talk('a1', 'a2');

const entry = (id: string, more: Partial<ConversationIndexEntry> = {}): ConversationIndexEntry => ({
  id,
  title: id,
  titleCustom: true,
  updatedAt: 1,
  folder: '/data/uno',
  ...more,
});

async function openChats() {
  const chat = await open({ panels: 2 });
  await chat.load(0, 'a', A);
  await chat.load(1, 'b', talk('b1'));
  return {
    ...chat,
    merge: (merged: Partial<MergedChats>) =>
      chat.api.emit('onChatsMerged', {
        index: ['a', 'b', 'c'].map((id) => entry(id)),
        changed: [],
        forked: [],
        ...merged,
      }),
    history: () =>
      chat.inside.evaluate(({ conversations }) => conversations.convsInHistoryScope().map(({ title }) => title)),
  };
}

test('the history follows the store, and a chat deleted elsewhere keeps its panel until the user goes on in it', async () => {
  const chat = await openChats();
  await chat.merge({ index: [entry('new'), entry('b', { title: 'Otro' })], forked: ['new'] });
  expect([await chat.history(), await chat.panels()]).toEqual([
    ['new', 'Otro'],
    ['a: a1,a2', 'b: b1'],
  ]);
  expect(
    await chat.page.locator('#panels textarea').evaluateAll((all) => all.map((one) => one.getAttribute('placeholder'))),
  ).toEqual(['a', 'Otro']);
  expect(await chat.toast()).toContain('las dos versiones');
  expect([await chat.saves(), await chat.api.calls('convSaveMeta')]).toEqual([[], []]);
  await chat.say(0, 'a3');
  expect([await chat.saves(), await chat.history()]).toEqual([['a: a1,a2,a3'], ['new', 'Otro', 'a']]);
});

test('what this page is just saving is not lost to an index that lacks it', async () => {
  const chat = await openChats();
  await chat.api.hold('convSaveMeta');
  await chat.inside.evaluate(({ conversations }) => conversations.renameChat('a', 'Nuevo nombre'));
  await chat.merge({});
  expect(await chat.history()).toEqual(['Nuevo nombre', 'b', 'c']);
  await chat.api.answer('convSaveMeta', { ok: true });
  await expect.poll(async () => (await chat.api.calls('convLoad')).length).toBe(1);
  await chat.api.answer('convLoad', [entry('a', { title: 'Nuevo nombre' }), entry('d')]);
  await chat.api.answer('convStoreState', { partial: false });
  await expect.poll(chat.history).toEqual(['Nuevo nombre', 'd']);
});

test('an open chat shows what came, once its agent rests, and leaves draft and focus alone', async () => {
  const chat = await openChats();
  await chat.page.fill('textarea[placeholder=a]', 'A medias');
  await chat.set(0, { busy: true });
  await chat.merge({ changed: ['a', 'c'] });
  expect(await chat.api.calls('convGet')).toHaveLength(2);
  await chat.set(0, { busy: false });
  await expect.poll(async () => (await chat.api.calls('convGet')).length).toBe(3);
  await chat.api.answer('convGet', talk('a1', 'a2', 'a3', 'a4'));
  await expect.poll(chat.panels).toEqual(['a: a1,a2,a3,a4', 'b: b1']);
  expect(await chat.page.locator('.panel').first().locator('.msg').allInnerTexts()).toHaveLength(4);
  expect(await chat.page.inputValue('textarea:focus')).toBe('A medias');
});

test('an order that another program is working on starts no agent here', async () => {
  const chat = await openChats();
  await chat.merge({ changed: ['a'] });
  await chat.api.answer('convGet', talk('a1', 'a2', 'allí'));
  await chat.inside.evaluate(({ conversations: { chatState }, turns }) => {
    const [panel] = chatState.panels;
    if (!panel) return;
    panel.input.value = 'aquí';
    turns.turnRunner.sendMessage(panel);
  });
  expect((await chat.panels())[0]).toMatch(/^a: a1,a2,allí,aquí/);
});

test('a reader further up keeps their place, also when the chat took another turn', async () => {
  const chat = await openChats();
  const long = Array.from({ length: 24 }, (_, at) => `${at} ${'palabra '.repeat(60)}`);
  await chat.load(0, 'c', talk(...long));
  const list = chat.page.locator('.panel .messages').first();
  await list.hover();
  await chat.page.mouse.wheel(0, -900);
  await expect
    .poll(() => chat.inside.evaluate(({ conversations }) => conversations.chatState.panels[0]?.stick))
    .toBe(false);
  const place = () => list.evaluate(({ scrollTop }) => scrollTop);
  await expect
    .poll(() =>
      list.evaluate(async (element) => {
        const started = element.scrollTop;
        for (let frame = 0; frame < 6; frame++) await new Promise(requestAnimationFrame);
        return element.scrollTop - started;
      }),
    )
    .toBe(0);
  const before = await place();

  await chat.merge({ changed: ['c'] });
  await chat.api.answer('convGet', talk(...long, 'más'));
  await expect.poll(() => list.locator('.msg').count()).toBe(25);
  expect(await place()).toBe(before);

  await chat.merge({ changed: ['c'] });
  await chat.api.always('convGet', talk('otra', 'historia'));
  await chat.api.answer('convGet', talk('otra', 'historia'));
  expect([await list.locator('.msg').count(), await place()]).toEqual([25, before]);
  await list.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  await expect.poll(() => list.locator('.msg').count()).toBe(2);
});
