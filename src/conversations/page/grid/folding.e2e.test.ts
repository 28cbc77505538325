/*
 * Checks in a real page that messages folded on leaving a workspace do no harm on the way back: a
 * find still counts them, and none is seen as an empty box. Both tests act within a single
 * `evaluate`, before a later frame can unfold anything.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';

const open = chatPages();

/** Two long chats in view, and another workspace to leave for. */
async function openLongChats() {
  const opened = await open({
    panels: 0,
    chats: [{ id: 'a' }, { id: 'b' }],
    spaces: [
      { id: 'long', name: 'long', panels: ['a', 'b'] },
      { id: 'other', name: 'other', panels: [null] },
    ],
  });
  // The texts grow with `n`, so the boxes differ in height. Two chats of 30 messages give the 60
  // awaited below.
  const messages = Array.from({ length: 30 }, (_, n) => ({
    role: n % 2 ? 'assistant' : 'user',
    content: `aguja ${'palabra '.repeat(n)}`,
  }));
  await opened.api.always('convGet', messages);
  await opened.inside.evaluate(({ workspaces }) => workspaces.openWorkspace('long'));
  await expect.poll(() => opened.page.locator('.msg').count()).toBe(60);
  return opened;
}

test('a find right after the way back counts the messages that are still folded', async () => {
  const { page, inside } = await openLongChats();
  await inside.evaluate(({ conversations, find, workspaces }) => {
    workspaces.buildWsInBackground('other');
    // Leaves out the first panel and searches the other, whose messages may still be folded by
    // then.
    for (const panel of conversations.chatState.panels.slice(1)) find.findInPanel(panel, 'aguja');
  });
  await expect.poll(() => page.textContent('#findCount')).toBe('1/30');
});

test('a window that grew meanwhile shows no empty box, not even for a frame', async () => {
  const { page, inside } = await openLongChats();
  // Folded at a height of 500 and shown again at 1200, the panels have room for messages that were
  // out of view.
  await page.setViewportSize({ width: 1000, height: 500 });
  await inside.evaluate(({ workspaces }) => workspaces.openWorkspace('other'));
  await page.setViewportSize({ width: 1600, height: 1200 });
  const foldedInView = await inside.evaluate(({ workspaces }) => {
    workspaces.openWorkspace('long');
    return [...document.querySelectorAll<HTMLElement>('.msg')].filter((message) => {
      const top = message.parentElement?.getBoundingClientRect().top ?? 0;
      return message.style.contentVisibility && message.getBoundingClientRect().bottom > top;
    }).length;
  });
  expect(foldedInView).toBe(0);
});
