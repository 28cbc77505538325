/*
 * Plays the zoom, jump and focus keys on panels and checks what a reader would notice: which
 * message lies at the top, how large the text is, where the focus is. The scrolling tests share
 * openLongChat, whose place gives 'end' or the first word of the topmost visible message, such as
 * m80. The focus tests open their own panels, and some put another view, a list or the lock in
 * front.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import { playView } from '../../../../test/views.ts';

const open = chatPages();

/** Two panels; the active one holds a long chat, at its end. */
async function openLongChat(length = 100) {
  const opened = await open({ panels: 2 });
  const { page, inside } = opened;
  const chat = await inside.evaluateHandle(({ conversations }, length) => {
    const panel = conversations.chatState.activePanel;
    if (!panel) throw new Error('A panel is needed.');
    const { messages } = panel;
    const content = (index: number) => `m${index} ${'palabra '.repeat(30)}`;
    panel.history = Array.from({ length }, (_, index) => ({ role: 'assistant', content: content(index), ts: 1 }));
    conversations.renderConversation(panel, panel.history);
    conversations.pinIfFollowing(panel);
    return {
      panel,
      async place() {
        // Drawing and scrolling may go on for some frames after a key, so an earlier reading could
        // give a place on the way.
        for (let count = 0; count < 3; count++) await new Promise(requestAnimationFrame);
        if (messages.scrollHeight - messages.scrollTop - messages.clientHeight < 1) return 'end';
        const edge = messages.getBoundingClientRect().top;
        // Takes the first message whose lower edge is below the top of the view, so one that is
        // cut off there still counts.
        const first = [...messages.children].find((message) => message.getBoundingClientRect().bottom > edge);
        return first?.textContent.split(' ')[0];
      },
    };
  }, length);
  return {
    ...opened,
    chat,
    place: () => chat.evaluate(({ place }) => place()),
    async press(key: string, times = 1) {
      for (let count = 0; count < times; count++) await page.keyboard.press(key);
    },
  };
}

test('zoom sizes one chat within its bounds, and the badge shows while the key is held', async () => {
  const { page, press, place } = await openLongChat();
  const seen = async () => [
    await page.textContent('#zoomBadge'),
    ...(await page.$$eval('.panel textarea, .msg:last-child', (all) =>
      all.map((one) => getComputedStyle(one).fontSize),
    )),
    await place(),
  ];
  await page.keyboard.down('Control');
  await press('Minus', 6);
  // The other chat's composer stays at 16px, while the last message and the composer of the active
  // chat are halved to 8px. Six steps of ten from 100 would give 40%, so 50% is the lower bound.
  expect(await seen()).toEqual(['50%', '16px', '8px', '8px', 'end']);
  await press('Digit0');
  await press('NumpadAdd');
  expect(await seen()).toEqual(['110%', '16px', '17.6px', '17.6px', 'end']);
  // Fifteen steps of ten from 110 would give 260%; the upper bound holds it at 250%, which is
  // 40px.
  await press('Equal', 15);
  expect(await seen()).toEqual(['250%', '16px', '40px', '40px', 'end']);
  // A window that has lost the focus hears no keyup, so the blur itself must hide the badge.
  // Control is still down in this test, and the next zoom key shows the badge again.
  await page.evaluate(() => dispatchEvent(new Event('blur')));
  expect(await page.isVisible('#zoomBadge')).toBe(false);
  await press('Digit0');
  expect(await page.isVisible('#zoomBadge')).toBe(true);
  await page.keyboard.up('Control');
  expect(await page.isVisible('#zoomBadge')).toBe(false);
});

test('a reader keeps their place through a zoom and a return to the window', async () => {
  const { page, chat, press, place } = await openLongChat();
  await chat.evaluate(({ panel: { messages } }) => {
    messages.children[10]?.scrollIntoView();
    messages.scrollTop += 40;
  });
  expect(await place()).toBe('m80');
  await press('Control+Equal', 8);
  expect(await place()).toBe('m80');
  await press('Control+Minus', 12);
  // A return to the window pins the chats that follow their end. This reader does not follow, so
  // nothing may move until stick is set below.
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  expect(await place()).toBe('m80');

  await chat.evaluate(({ panel }) => {
    panel.stick = true;
    dispatchEvent(new Event('focus'));
  });
  await expect.poll(place).toBe('end');
});

test('the jump keys reach the very first message and the last, and leave the caret', async () => {
  const { page, chat, press, place } = await openLongChat();
  await page.keyboard.type('uno');
  await press('Control+ArrowUp');
  await expect.poll(place).toBe('m0');
  // Jumping up ends the following, or the next pin would bring the chat back to its end. The caret
  // stays after 'uno', at 3.
  expect(await chat.evaluate(({ panel }) => [panel.stick, panel.input.selectionStart])).toEqual([false, 3]);
  await press('Control+ArrowDown');
  expect([await place(), await chat.evaluate(({ panel }) => panel.stick)]).toEqual(['end', true]);
});

test('a jump through a huge chat draws nothing of what lies between', async () => {
  const { chat, press, place } = await openLongChat(20_000);
  for (const [key, end] of [
    ['Control+ArrowUp', 'm0'],
    ['Control+ArrowDown', 'end'],
    ['Control+ArrowUp', 'm0'],
  ] as const) {
    await press(key);
    expect(await place()).toBe(end);
    // Of 20,000 messages, fewer than 150 elements may be drawn at either end.
    expect(await chat.evaluate(({ panel }) => panel.messages.childElementCount)).toBeLessThan(150);
  }
});

test('Tab goes round the composers, and F6 to what lies between them', async () => {
  const { page, inside } = await open({ panels: 3 });
  const after = async (...keys: string[]) => {
    const stops = [];
    for (const key of keys) {
      await page.keyboard.press(key);
      const stop = inside.evaluate(({ conversations: { chatState } }) => {
        const { activePanel, panels } = chatState;
        const focus = document.activeElement;
        return activePanel?.input === focus ? panels.indexOf(activePanel) : focus?.classList[0];
      });
      stops.push(await stop);
    }
    return stops;
  };
  // Shift+Tab from composer 0 goes round to 2. From the send button, where no composer has the
  // focus, it goes to 0 in spite of its direction.
  expect(await after('Tab', 'Tab', 'Shift+Tab', 'Shift+Tab')).toEqual([0, 1, 0, 2]);
  expect(await after('F6', 'Shift+Tab', 'F6', 'F6', 'F6', 'Shift+F6')).toEqual([
    'sendBtn',
    0,
    'sendBtn',
    'rz',
    'messages',
    'rz',
  ]);
});

test('a view that fails as it closes goes all the same, and gives the keys back', async () => {
  const { page, inside } = await open({ panels: 2 });
  const element = await inside.evaluateHandle(({ conversations: { addView, hideView, showView } }) => {
    const element = document.createElement('div');
    const onHide = () => {
      throw new Error('The disk is full.');
    };
    addView({ name: 'card', level: 'card', element: () => element, onHide });
    showView('card');
    hideView('card');
    return element;
  });
  await page.keyboard.type('a');
  await page.keyboard.press('Tab');
  await page.keyboard.type('b');
  // Sorted, since it does not matter which composer came first; each must have got one letter.
  const drafts = await page.$$eval('#panels textarea', (all) => all.map((one) => (one as HTMLTextAreaElement).value));
  expect([drafts.sort(), await element.evaluate(({ className }) => className)]).toEqual([['a', 'b'], 'hidden']);
});

test.each(['the history', 'the workspaces', 'a lock', 'the board'])('Tab is left to %s', async (front) => {
  const { page, inside } = await open({ panels: 2 });
  if (front === 'the board') await playView({ inside }, 'board', 'board');
  await inside.evaluate(({ workspaces, ui }, front) => {
    if (front === 'the history') ui.$('historyBtn').click();
    if (front === 'the workspaces') ui.$('wsMenuBtn').click();
    // This runs in all four cases and sets the lock in just one.
    workspaces.workspaceState.activeFolderMissing = front === 'a lock';
  }, front);
  await page.keyboard.press('Tab');
  expect(await page.locator('textarea:focus').count()).toBe(0);
});
