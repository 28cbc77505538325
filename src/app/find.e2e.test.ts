import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { answered, atDesk, write } from '../../test/at-desk.ts';
import { chatOf } from '../../test/conversations.ts';
import { setDesk } from '../../test/desk.ts';
import { createWorld } from '../../test/world.ts';
import type { Conversation } from '../conversations/records.ts';

const texts = Array.from({ length: 300 }, (_, at) => `mensaje ${at}`);
const long: Conversation = {
  ...chatOf('largo', ...texts.with(3, 'la primera aguja').with(295, 'la última aguja')),
  // Without an answer its agent would go on with it.
  userStopped: 1,
};

async function start(spaces: Record<string, string[]>) {
  const { page } = await startApp({ world: setDesk(createWorld(), spaces, [long, answered('corto')]) });
  await page.waitForSelector('.msg');
  return page;
}

const FIRST_MATCH = '.msg:has-text("la primera") .find-hit.current';

test('Ctrl+F finds an early message of a long stored chat', async () => {
  const page = await start({ Uno: ['largo'] });
  await page.keyboard.press('Control+f');
  await page.keyboard.type('Aguja');
  await page.waitForSelector('#findCount:text-is("1/2")');
  // Marks are replaced whenever the chat changes, so one that was just found may be gone.
  const isInView = (mark: Element) =>
    mark.getBoundingClientRect().top > 0 && mark.getBoundingClientRect().bottom < innerHeight;
  await expect.poll(() => page.locator(FIRST_MATCH).evaluate(isInView)).toBe(true);
  await page.keyboard.press('Escape');
  await page.keyboard.type('sigo');
  expect([await page.inputValue('.panel textarea'), await page.locator('.find-hit').count()]).toEqual(['sigo', 0]);
});

test('a reply that lands during a find is counted, and takes neither the caret nor the current match', async () => {
  const { page, world, holdNextTurn, gatedRun } = await atDesk({ uno: ['a'] });
  holdNextTurn();
  await write(page, 0, 'Di listo');
  await gatedRun();
  await page.keyboard.press('Control+f');
  await page.keyboard.type('listo');
  await page.waitForSelector('#findCount:text-is("1/1")');
  world.claude.open('work');
  // In the reply, and in its line, which repeats the question.
  await page.waitForSelector('#findCount:text-is("1/3")');
  expect([await page.textContent('.find-hit.current'), await page.inputValue(':focus')]).toEqual(['listo', 'listo']);
});

test('the search of all chats leads to a chat of another workspace, and to the word in it', async () => {
  const page = await start({ Uno: ['corto'], Dos: ['largo'] });
  await page.evaluate(() => window.zuv.openGlobalSearch());
  await page.fill('#gsInput', 'aguja');
  const pulse = page.waitForSelector('.panel-spotlight');
  await page.getByRole('button', { name: 'LARGO 2 …la primera aguja…' }).click();
  await pulse;
  await page.waitForSelector('#findCount:text-is("1/2")');
  await page.waitForSelector(FIRST_MATCH);
  expect(await page.evaluate(() => window.zuv.workspaceState.activeWsId)).toBe('Dos');
});
