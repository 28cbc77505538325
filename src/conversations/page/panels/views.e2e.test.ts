// The views that are not built are played. What lies behind the one in front must stay as it is.
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import { playView } from '../../../../test/views.ts';

const openPage = chatPages();

/**
 * Opens a page with the chats a and b; `drafts` joins their composers' texts with a comma, so a
 * lone comma means that both are empty.
 */
async function open() {
  const opened = await openPage(['a', 'b']);
  const { page, inside } = opened;
  await inside.evaluate(({ workspaces }) => workspaces.renderWsChips());
  return {
    ...opened,
    inFront: () => inside.evaluate(({ conversations }) => conversations.viewInFront()?.name),
    drafts: () => page.$$eval('#panels textarea', (all) => all.map((one) => (one as HTMLTextAreaElement).value).join()),
  };
}

test.each(['ground', 'board', 'card'] as const)('a view on the %s has the keys to itself', async (level) => {
  const { page, inside, inView, drafts } = await open();
  // The callbacks go on adding to this list after the call has returned, so the test keeps a
  // handle to it; a plain evaluate would give a copy of the empty list.
  const log = await inside.evaluateHandle(({ conversations }, level) => {
    const log: string[] = [];
    // A step of the chats' own: `chats` would turn up in the log if an undo key got past the view.
    conversations.pushUndo('step', () => log.push('chats'));
    conversations.addView({
      name: 'other',
      level,
      element: () => document.createElement('div'),
      find: () => log.push('find'),
      close: () => log.push('close'),
      // `push` returns the new length, so this is true: a step was undone, and the key goes no
      // further.
      undo: (redo) => log.push(redo ? 'redo' : 'undo') > 0,
    });
    conversations.showView('other');
    return log;
  }, level);
  await page.keyboard.type('perdido');
  for (const key of ['Control+f', 'Control+w', 'Control+z', 'Control+Shift+z', 'Control+Equal', 'Shift+F6']) {
    await page.keyboard.press(key);
  }
  // Six keys give four entries: the view has no `chat`, so zoom and the jump key have nothing to
  // act on, and must not fall back to a panel behind it.
  expect(await log.jsonValue()).toEqual(['find', 'close', 'undo', 'redo']);
  expect([await inView(), await drafts(), await page.locator('#zoomBadge, #panels :focus').count()]).toEqual([
    ['a', 'b'],
    ',',
    0,
  ]);
});

test('a view without a meaning for a key closes, finds and undoes nothing behind it', async () => {
  const opened = await open();
  // Closes one chat while the chats still have the keys. That ['a'] is left at the end shows that
  // the later w closed no other and z brought none back.
  await opened.page.keyboard.press('Control+w');
  await playView(opened, 'zuv');
  for (const key of ['f', 'w', 'z']) await opened.page.keyboard.press(`Control+${key}`);
  expect([await opened.inView(), await opened.page.locator('#findBar').count()]).toEqual([['a'], 0]);
});

test.each(['w1', 'w2'])('the choice of the workspace %s puts away all that covers it', async (id) => {
  const opened = await open();
  await playView(opened, 'zuv');
  await playView(opened, 'board', 'board');
  await playView(opened, 'card', 'card');
  const lastView = () => opened.page.evaluate(() => localStorage.lastView);
  // The board and the card lie over `zuv` without replacing it, and just a view on the ground is
  // stored as the last one.
  expect([await opened.inFront(), await lastView(), await opened.page.isVisible('#panels')]).toEqual([
    'card',
    'zuv',
    false,
  ]);
  await opened.page.click('#wsMenuBtn');
  await opened.page.click(`#wsMenu [data-id=${id}]`);
  expect([await opened.inFront(), await lastView()]).toEqual(['ws', 'ws']);
  // The change of views ends by focusing the composer of the chat in front, so the test waits for
  // that.
  await opened.page.waitForSelector('#panels textarea:focus');
});

test('behind another view a chat goes on following its end, and a reader keeps their place', async () => {
  const opened = await open();
  const fill = () =>
    opened.page.$$eval('#panels .messages', (all) => {
      // Fifty paragraphs of 40px add 2000px to each chat, enough to scroll; without `flex: none`
      // they could shrink to fit.
      for (const messages of all) messages.append(...Array.from({ length: 50 }, () => document.createElement('p')));
    });
  await opened.page.addStyleTag({ content: '.messages p { flex: none; height: 40px; }' });
  await fill();
  await opened.inside.evaluate(({ conversations: { chatState, pinIfFollowing } }) =>
    chatState.panels.forEach(pinIfFollowing),
  );
  // The wheel turns over the first panel alone, so that one becomes the reader while the second
  // goes on following its end.
  await opened.panel(0).hover();
  await opened.page.mouse.wheel(0, -300);
  const places = () =>
    opened.page.$$eval('#panels .messages', (all) =>
      all.map(({ scrollTop, scrollHeight, clientHeight }) => [scrollTop, scrollHeight - scrollTop - clientHeight < 2]),
    );
  // Scrolling by wheel takes effect some time after the call, so the place is read once the chat
  // has left its end.
  await expect.poll(async () => (await places())[0]?.[1]).toBe(false);
  const [reader] = await places();
  await playView(opened, 'zuv');
  // Grows both chats while they are covered. Back in view, the reader must have the very same
  // `scrollTop`, and the follower must be at an end 2000px further down.
  await fill();
  await opened.inside.evaluate(({ workspaces }) => workspaces.openWorkspace('w1'));
  expect(await places()).toEqual([reader, [expect.any(Number), true]]);
});

test('a new panel is opened where the user sees it, beside the chats of its workspace', async () => {
  const opened = await open();
  await playView(opened, 'zuv');
  await opened.inside.evaluate(({ conversations, workspaces }) => {
    // Leaves no panels in memory. That a and b stand beside the new panel, the null below, shows
    // that the workspace was filled again first.
    conversations.chatState.panels.splice(0);
    workspaces.workspaceState.wsCache.clear();
  });
  await opened.api.emit('onNewPanel');
  expect([await opened.inFront(), await opened.inView()]).toEqual(['ws', ['a', 'b', null]]);
});

test('a view in the top bar has its button, and gives the cursor back when it goes', async () => {
  const { page, inside, inFront, drafts } = await open();
  await page.keyboard.type('uno');
  await inside.evaluate(({ conversations: { addView } }) => {
    const tab = { id: 'tbNotes', textContent: 'Notas', title: 'Notas' };
    addView({ name: 'board', level: 'board', tab, element: () => document.createElement('div') });
  });
  await page.click('#tbNotes');
  // The composer is covered now, so this word must be lost; had the focus stayed there, it would
  // stand between `uno` and ` dos`.
  await page.keyboard.type('perdido');
  expect([await inFront(), await page.getAttribute('#tbNotes', 'aria-pressed')]).toEqual(['board', 'true']);
  const ground = () => page.locator('#tbNotes').evaluate((button) => getComputedStyle(button).backgroundColor);
  const pressed = await ground();
  await inside.evaluate(({ conversations }) => conversations.hideView('board'));
  // The pointer still rests on it.
  expect(await ground()).not.toBe(pressed);
  // Typed without a click: hiding the board has to put the focus back into the second composer,
  // behind the `uno` already there.
  await page.keyboard.type(' dos');
  expect([await drafts(), await page.getAttribute('#tbNotes', 'aria-pressed')]).toEqual([',uno dos', 'false']);
});
