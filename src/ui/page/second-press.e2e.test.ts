/*
 * Makes real double clicks on chat pages and checks that the second half does nothing to what the
 * first half brought under the pointer. Each test opens a page with named chats, double-clicks
 * where one click suffices, and then reads the views, the focus or the active panel.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../test/chat-page.ts';

const open = chatPages();

test('a double click on a chat of the history opens it, and touches nothing behind the list', async () => {
  const { page, inView } = await open(['a', 'b']);
  await page.click('#historyBtn');
  await page.locator('.history-title', { hasText: 'c' }).dblclick();
  await expect.poll(inView).toEqual(['a', 'c']);
  await page.waitForSelector('textarea[placeholder=c]:focus');
});

test('a double click on an agent of the overview leads to that agent, not to the chat that lies there by then', async () => {
  const { page, inside } = await open(['a', 'b']);
  await page.click('.brandlabel');
  await page.locator('.zuv-agent').nth(1).dblclick();
  expect(await inside.evaluate(({ conversations }) => conversations.chatState.activePanel?.convId)).toBe('b');
  await page.waitForSelector('.panel.active textarea:focus');
});

test('a double click that opens a question does not agree to it', async () => {
  const { page, inside, inView } = await open(['a', 'b']);
  const ask = () => inside.evaluate(({ conversations }) => void conversations.requestDeleteConv('a'));
  await ask();
  // Asked once only to learn where the yes button lies, then cancelled.
  const { x = 0, y = 0, width = 0, height = 0 } = (await page.locator('#confirmYes').boundingBox()) ?? {};
  await page.click('#confirmCancel');

  await inside.evaluate(
    ({ conversations, ui }, [x = 0, y = 0]) => {
      // The menu opens at the button's corner, so the first click chooses its item and the second
      // falls on the yes of the new question.
      ui.kbCtxMenu(x, y, [{ label: 'Eliminar', fn: () => void conversations.requestDeleteConv('a') }]);
    },
    [x, y],
  );
  await page.mouse.dblclick(x + width / 2, y + height / 2);
  expect([await page.isVisible('#confirmClose'), await inView()]).toEqual([true, ['a', 'b']]);
  // A separate click counts from one again, so it goes through.
  await page.click('#confirmYes');
  expect(await inView()).toEqual(['b']);
});
