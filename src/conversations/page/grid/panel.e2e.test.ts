import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { type ChatPage, chatPages } from '../../../../test/chat-page.ts';

const open = chatPages();

/** Each panel's state classes, with "focus" for the one whose composer has the cursor. */
const states = ({ inside }: ChatPage) =>
  inside.evaluate(({ conversations }) =>
    conversations.chatState.panels.map(({ el, input }) =>
      [...[...el.classList].slice(1).sort(), ...(input === document.activeElement ? ['focus'] : [])].join(' '),
    ),
  );

test('a click activates, Shift selects, and neither a right click nor selected text moves anything', async () => {
  const chat = await open();
  const { page, api, inside } = chat;
  const messages = (index: number) => page.locator('.messages').nth(index);
  // The general panel class is cut off. A lone panel is not marked active; that class shows only
  // from two panels on.
  expect(await states(chat)).toEqual(['focus']);
  await api.emit('onNewPanel');
  expect(await states(chat)).toEqual(['', 'active focus']);

  await messages(0).click({ modifiers: ['Shift'] });
  // The key reaches the panel from its composer, which ignores Enter with Shift, so the panel with
  // the cursor joins the selection.
  await page.keyboard.press('Alt+Shift+Enter');
  expect(await states(chat)).toEqual(['selected', 'active selected focus']);
  await messages(0).click({ button: 'right' });
  await page.keyboard.press('Escape');
  expect(await states(chat)).toEqual(['selected', 'active selected focus']);
  await messages(0).click();
  expect(await states(chat)).toEqual(['active focus', '']);

  await messages(1).evaluate((list) => list.append('palabra'));
  // The press activates the panel, but the click handler gives no focus while text is selected, so
  // "focus" is missing here.
  await messages(1).dblclick({ position: { x: 30, y: 25 } });
  expect(await page.evaluate(() => String(getSelection()))).toBe('palabra');
  expect(await states(chat)).toEqual(['', 'active']);

  await inside.evaluate(({ conversations: { chatState, discardPanel } }) =>
    chatState.panels.slice(1).map(discardPanel),
  );
  expect(await states(chat)).toEqual(['']);
});

test('a right click on a field or on selected text is left to the edit menu, also in the chat of the manager', async () => {
  const { page, inside } = await open({ panels: 1 });
  await inside.evaluate(({ conversations: { chatState }, manager: { zuvPanel } }) => {
    for (const { messages } of [...chatState.panels, zuvPanel]) {
      messages.append(Object.assign(document.createElement('p'), { textContent: 'palabra' }));
    }
    // On the window this runs after the panel's own handlers, so it sees whether they claimed the
    // click. The pair [false, 1] means the app's menu opened, [true, 0] that the browser's was
    // left to open.
    addEventListener('contextmenu', (event) => Object.assign(window, { isLeft: !event.defaultPrevented }));
  });
  const isLeft = async (place: Locator, position: { x: number; y: number }) => {
    await place.click({ button: 'right', position });
    const menu = page.locator('#kbCtxMenu');
    const seen = [await page.evaluate('isLeft'), await menu.count()];
    if (seen[1]) await page.keyboard.press('Escape');
    return seen;
  };
  // Both points lie on the same line: x 10 is on the word, x 150 past its end. A selection counts
  // only when the pointer is on it.
  const [word, beside] = [
    { x: 10, y: 2 },
    { x: 150, y: 2 },
  ];
  for (const [list, field] of [
    ['#panels .messages', '#panels textarea'],
    ['#zuvChatMsgs', '#zuvAsk'],
  ] as const) {
    // The manager's chat has to be in view before its lines can be clicked.
    if (list === '#zuvChatMsgs') await inside.evaluate(({ conversations }) => conversations.showView('zuv'));
    const line = page.locator(list).getByText('palabra');
    expect(await isLeft(line, word)).toEqual([false, 1]);
    await line.dblclick({ position: word });
    expect(await isLeft(line, word)).toEqual([true, 0]);
    expect(await isLeft(line, beside)).toEqual([false, 1]);
    expect(await isLeft(page.locator(field), { x: 5, y: 5 })).toEqual([true, 0]);
  }
});

test.each(['#historyBtn', '.model-pill'])(
  'after a press on %s and Escape, the next words are still a draft',
  async (button) => {
    const { page, inside } = await open({ panels: 2 });
    await inside.evaluate(({ conversations: { chatState, updateModelPill } }) => {
      for (const panel of chatState.panels) updateModelPill(Object.assign(panel, { model: 'gpt-5.5' }));
    });
    await page.keyboard.type('uno');
    await page.locator(button).last().click();
    await page.keyboard.press('Escape');
    // The leading space matters: a button that kept the focus would be pressed again by it, and
    // the words would be lost.
    await page.keyboard.type(' dos');
    expect(await page.inputValue('textarea:focus')).toBe('uno dos');
  },
);

test.each(['#historyBtn', '#wsMenuBtn'])(
  '%s, pressed again to close what it opened, gives the cursor back',
  async (button) => {
    const { page } = await open({ panels: 2 });
    await page.keyboard.type('uno');
    for (let count = 0; count < 2; count++) await page.click(button);
    await page.keyboard.type(' dos');
    expect(await page.inputValue('textarea:focus')).toBe('uno dos');
  },
);

test('Enter sends once and breaks no line; Shift+Enter and a composition do not send', async () => {
  const { page, inside } = await open();
  const sent = await inside.evaluateHandle(({ app }) => {
    const texts: string[] = [];
    // The replacement notes the text but leaves the draft in place, so Enter and the send button
    // both report "a\nb".
    app.neighbours.turns.sendMessage = ({ input }) => texts.push(input.value);
    return texts;
  });
  await page.keyboard.type('a');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('b');
  await page.dispatchEvent('.composer textarea', 'keydown', { key: 'Enter', isComposing: true });
  // Without a release between them, the second and third presses count as repeats. They send
  // nothing, but their default is still prevented, so no line break enters the draft.
  for (let count = 0; count < 3; count++) await page.keyboard.down('Enter');
  await page.click('.sendBtn');
  expect(await sent.jsonValue()).toEqual(['a\nb', 'a\nb']);
});

test.each(['ContextMenu', 'Shift+F10'])('%s opens the menu inside the panel that has the cursor', async (key) => {
  const { page } = await open({ panels: 2 });
  await page.keyboard.press(key);
  // The menu opens 16 px inside the corner of its panel, so an x above 500 places it in the right
  // one of the two.
  expect((await page.locator('#ctxClose').boundingBox())?.x).toBeGreaterThan(500);
});

test('a panel that is only made is in no workspace and takes no focus', async () => {
  const chat = await open();
  const saved = await chat.inside.evaluate(({ conversations, workspaces }) => {
    conversations.makePanel();
    return workspaces.activeWs()?.panels;
  });
  expect([await states(chat), saved]).toEqual([['focus'], [null]]);
});

test('only a chat of the index is loaded by a drop', async () => {
  const chat = await open({ chats: [{ id: 'c1' }] });
  for (const id of ['gone', 'c1']) {
    await chat.inside.evaluate(({ conversations }, id) => {
      // The events made below carry no dragged data, so the drop falls back to this id. It clears
      // the id afterwards, hence a new one for each round.
      conversations.chatState.dragConvId = id;
    }, id);
    await chat.page.dispatchEvent('.messages', 'dragover');
    expect(await states(chat)).toEqual(['drop-target focus']);
    await chat.page.dispatchEvent('.messages', 'drop');
    expect(await states(chat)).toEqual(['focus']);
  }
  expect(await chat.api.calls('convGet')).toEqual([['c1']]);
});

test('a discarded panel is never woken by a retry', async () => {
  const { inside } = await open();
  const seen = await inside.evaluate(({ conversations: { createPanel, discardPanel, toggleSelect, chatState } }) => {
    const cancelled: string[] = [];
    // Both fields hold functions that cancel a pending retry. Each is called once although the
    // panel is discarded twice, and the selection lets go of the panel too.
    const panel = Object.assign(createPanel(), {
      _apiRetryTimer: () => cancelled.push('api'),
      _corteTimer: () => cancelled.push('cut'),
    });
    toggleSelect(panel);
    discardPanel(panel);
    discardPanel(panel);
    return [cancelled, panel._disposed, chatState.selectedPanels.size, chatState.panels.length];
  });
  expect(seen).toEqual([['api', 'cut'], true, 0, 1]);
});
