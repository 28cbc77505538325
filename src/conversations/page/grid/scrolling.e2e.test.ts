/*
 * Drives chats in a real browser page and checks where they stand after scrolling, new content,
 * progress, typing and changes of layout. The measures are the distance to the end in px, the
 * panel's `stick` flag and, for the keyboard, the first message drawn. Two long chats are the
 * common ground; the tests with a working chat add a paused clock, so that timers advance only
 * when a test runs them. Wheel scrolling still takes real time, so its results are polled.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';

const open = chatPages();

/** Two long chats at their end, whose lines wrap with the panel's width. */
async function openLongChats() {
  const opened = await open({ panels: 2 });
  // A handle keeps the panels and helper functions in the page, since neither could be sent to the
  // test as plain data.
  const chats = await opened.inside.evaluateHandle(({ conversations, ui }) => {
    const [read, followed] = conversations.chatState.panels;
    if (!read || !followed) throw new Error('Two panels are needed.');
    const line = (words: number) => ui.create('div', {}, 'palabra '.repeat(words));
    for (const [index, panel] of [read, followed].entries()) {
      // The element ids give the tests selectors such as `#c0`.
      panel.convId = panel.el.id = `c${index}`;
      panel.messages.append(...Array.from({ length: 40 }, () => line(40)));
      conversations.scrollToBottom(panel);
    }
    return {
      ...conversations,
      read,
      followed,
      line,
      // Gives 0 at the end and measures the first chat unless told otherwise. Rounding is needed
      // because scrollTop can be a fraction.
      toEnd: ({ messages } = read) => Math.round(messages.scrollHeight - messages.scrollTop - messages.clientHeight),
      async frames() {
        // scrollToBottom seeks the end again in each of the next two frames; a third frame lets
        // both finish.
        for (let count = 0; count < 3; count++) await new Promise(requestAnimationFrame);
      },
    };
  });
  await chats.evaluate(({ frames }) => frames());
  return { ...opened, chats };
}

test('a chat follows its end until the user is 80 px above it, and no late pass takes a first step back', async () => {
  const { chats } = await openLongChats();
  const seen = await chats.evaluate(async ({ read, toEnd, frames, scrollToBottom }) => {
    const log = [];
    scrollToBottom(read);
    // From the end, the steps lead to 79, 80 and 50 px above it. At 79 the chat still follows, yet
    // the passes left pending by scrollToBottom must not pull it back; at 80 it lets go, and at 50
    // it follows again.
    for (const step of [-79, -1, 30]) {
      read.messages.scrollTop += step;
      await frames();
      log.push([toEnd(), read.stick]);
    }
    return log;
  });
  expect(seen).toEqual([
    [79, true],
    [80, false],
    [50, true],
  ]);
});

test('the wheel gets away from a chat that grows and is pinned in every frame', async () => {
  const { page, chats } = await openLongChats();
  await chats.evaluate(({ read, line, scrollToBottom }) => {
    const grow = () => {
      read.messages.append(line(3));
      scrollToBottom(read);
      // The chat grows and is pinned in each frame until the page closes, so the wheel never finds
      // a quiet moment.
      requestAnimationFrame(grow);
    };
    grow();
  });
  await page.hover('#c0 .messages');
  await expect
    .poll(async () => {
      // Each poll turns the wheel a little further, until the chat stops following.
      await page.mouse.wheel(0, -20);
      return chats.evaluate(({ read }) => read.stick);
    })
    .toBe(false);
});

/** The first chat is at work, and time moves only when the test says so. */
async function openWorkingChat() {
  const opened = await openLongChats();
  const { page, api, inside, chats } = opened;
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1_000_000);
  await inside.evaluate(({ chat }, { read }) => {
    // The same id must stand in the panel, in the registration and in the emitted events, or the
    // progress would not belong to this chat.
    read.reqId = 'r1';
    chat.setPanelBusy(read, true);
    chat.registerProgress('r1', read);
  }, chats);
  let events = 0;
  async function work(ms: number) {
    // The counter makes each summary differ from the one before.
    await api.emit('onProgress', { reqId: 'r1', tokens: 0, summary: `Lee ${events++}` });
    await page.clock.runFor(ms);
  }
  // Outlasts the latest scroll pass, which comes after 1100 ms, before the test measures anything.
  await work(2000);
  await page.hover('#c0 .messages');
  const toEnd = () => chats.evaluate(({ toEnd }) => toEnd());
  async function wheelUp(px: number) {
    // The wheel scrolls asynchronously, so this waits until exactly `px` more lie below. Later
    // steps can then count on the position.
    const goal = (await toEnd()) + px;
    await page.mouse.wheel(0, -px);
    await expect.poll(toEnd).toBe(goal);
  }
  const say = (role: 'user' | 'assistant') =>
    inside.evaluate(({ chat }, { chats, role }) => void chat.addMsg(chats.read, role, 'línea\n\n'.repeat(40)), {
      chats,
      role,
    });
  return { ...opened, work, toEnd, wheelUp, say };
}

test('progress takes back no step of a slow scroll upwards', async () => {
  const { work, toEnd, wheelUp } = await openWorkingChat();
  // The first two steps, 30 and 60 px, stay within the 80 px in which a chat still follows, so a
  // late pass could undo them. Seven steps end at 210.
  for (let step = 1; step <= 7; step++) {
    await wheelUp(30);
    await work(400);
    expect(await toEnd()).toBe(30 * step);
  }
  await work(5000);
  await work(50);
  expect(await toEnd()).toBe(210);
});

test('a reply waits for a small scroll to end; the user’s own message does not', async () => {
  const { page, toEnd, wheelUp, say } = await openWorkingChat();
  await wheelUp(30);
  await say('assistant');
  await page.clock.runFor(50);
  // The reply has made the content longer while the position stayed, so more than the scrolled 30
  // px now lie below.
  expect(await toEnd()).toBeGreaterThan(30);
  await page.clock.runFor(2000);
  expect(await toEnd()).toBe(0);

  await wheelUp(30);
  await say('user');
  // After the same scroll of 30 px, the user's own message has to reach the end within 50 ms.
  await page.clock.runFor(50);
  expect(await toEnd()).toBe(0);
});

test('a user who goes up and straight back to the end is followed again at once', async () => {
  const { page, chats, toEnd, wheelUp, say } = await openWorkingChat();
  const follows = () => chats.evaluate(({ read }) => read.stick);
  await wheelUp(300);
  await expect.poll(follows).toBe(false);
  await chats.evaluate(({ read: { messages } }) => messages.scrollTo(0, messages.scrollHeight));
  await expect.poll(follows).toBe(true);
  await say('assistant');
  await page.clock.runFor(50);
  expect(await toEnd()).toBe(0);
});

test('what the application does to a chat never stops it from following', async () => {
  const { page, chats } = await openLongChats();
  const afterReply = await chats.evaluate(async ({ read, line, toEnd, frames, scrollToBottom }) => {
    read.messages.lastElementChild?.remove();
    // Reading the sizes forces a layout, so the browser moves the scroll position for the shorter
    // content before the long line is added.
    toEnd();
    read.messages.append(line(400));
    await frames();
    // Read before scrollToBottom, so it shows what the change of content alone did to the flag.
    const { stick } = read;
    scrollToBottom(read);
    // Added after the immediate pin, so it is left to the late passes to reach the new end.
    read.messages.append(line(400));
    return stick;
  });
  expect(afterReply).toBe(true);
  await expect.poll(() => chats.evaluate(({ toEnd }) => toEnd())).toBe(0);

  // Twelve lines make the composer taller, which leaves less height for the messages.
  await page.fill('#c0 textarea', 'línea\n'.repeat(12));
  await chats.evaluate(({ frames }) => frames());
  await page.keyboard.type('más');
  await chats.evaluate(({ frames }) => frames());
  expect(await chats.evaluate(({ read, toEnd }) => [read.stick, toEnd()])).toEqual([true, 0]);
});

test('every change of layout leaves one chat at the message being read and the other at its end', async () => {
  const { page, chats } = await openLongChats();
  await chats.evaluate(({ read, frames }) => {
    // Puts message 20 of 40 at the top, so this chat reads in the middle while the other stays at
    // its end.
    read.messages.children[20]?.scrollIntoView();
    return frames();
  });
  const places = () =>
    chats.evaluate(async ({ read, followed, toEnd, frames }) => {
      await frames();
      const offset =
        (read.messages.children[20]?.getBoundingClientRect().top ?? 99) - read.messages.getBoundingClientRect().top;
      return [read.stick, Math.abs(offset) <= 2, followed.stick, toEnd(followed)];
    });
  // These run in the order written, each on the layout that the one before left: `grid` ends the
  // half view, and the divider is moved among the added panels.
  const changes = {
    'more panels': () => chats.evaluate(({ createPanel }) => void [createPanel(), createPanel()]),
    reorder: () => page.locator('#c0 textarea').press('Alt+Shift+ArrowDown'),
    divider: () => page.locator('.rz-col').last().press('ArrowLeft'),
    'half view': () => chats.evaluate(({ setHalfView, read }) => setHalfView(read, true)),
    window: () => page.setViewportSize({ width: 1700, height: 900 }),
    grid: () => chats.evaluate(({ setHalfView, read }) => setHalfView(read, false)),
    'another workspace and back': () =>
      chats.evaluate(async ({ chatState: { panels }, relayout, frames }) => {
        // Empties the shared array in place and keeps the panels, so the same chats return later
        // and must find their places again.
        const left = panels.splice(0);
        relayout();
        await frames();
        panels.push(...left);
        relayout();
      }),
  };
  for (const [name, change] of Object.entries(changes)) {
    await change();
    // The first chat must not follow but still show its message within 2 px; the second must
    // follow, with 0 px left.
    expect(await places(), name).toEqual([false, true, true, 0]);
  }
});

test('the keyboard scrolls back to the first message, from the composer and in the list', async () => {
  const { page, inside } = await open({ panels: 0 });
  const panel = await inside.evaluateHandle(({ conversations }) => {
    const panel = conversations.createPanel();
    const history = Array.from({ length: 100 }, (_, index) => ({ role: 'assistant' as const, content: `m${index}` }));
    conversations.renderConversation(Object.assign(panel, { history }), history);
    conversations.scrollToBottom(panel);
    return panel;
  });
  await page.keyboard.press('PageUp');
  expect(await panel.evaluate(({ stick }) => stick)).toBe(false);
  await page.focus('.messages');
  const firstDrawnAfterHome = async () => {
    // Each poll presses Home again, until the first message drawn is number 0 of the history.
    await page.keyboard.press('Home');
    return panel.evaluate(({ _renderStart }) => _renderStart);
  };
  await expect.poll(firstDrawnAfterHome, { interval: 250 }).toBe(0);
});
