// An export copy that somebody has sent, in an installation that has never seen it.
import { rmSync, writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from '../../../../test/app.ts';
import { answered, onScreen, write } from '../../../../test/at-desk.ts';
import { boardOf, cardOf, putBoard, storedBoard } from '../../../../test/board-file.ts';
import { chatFile, said } from '../../../../test/conversations.ts';
import { setDesk } from '../../../../test/desk.ts';
import { createWorld } from '../../../../test/world.ts';
import { exportedStateFile } from '../../../workspaces/main/root-id.ts';

const cut = (id: string) => ({ id, title: id, updatedAt: 1, messages: [said(`tarea ${id}`, { _taskPending: true })] });

/** What the page of the other installation knew. It cannot say that any of it was begun here. */
const STATE = {
  zuvHistory: JSON.stringify([said('reparte', { _taskPending: true })]),
  panelQueues: JSON.stringify({ b: [{ ...said('en cola'), text: 'en cola', _qid: 'q1' }] }),
  begunHere: JSON.stringify(['chat a', 'chat b', 'chat c', 'own __zuv_manager__', 'card k']),
};

const question = (page: Page) => page.getByText('4 chats con una tarea sin terminar');

function copiedRoot() {
  const world = setDesk(createWorld(), { uno: ['a', 'b'], dos: ['c'] }, [cut('a'), answered('b'), cut('c')]);
  putBoard(world, boardOf({ waiting: [cardOf('k', { title: 'Barre', runState: 'running', executionId: 'x' })] }));
  writeFileSync(exportedStateFile(world.root), JSON.stringify({ root: world.root, at: 1, state: STATE }));
  rmSync(world.profile, { recursive: true });
  const tasks = () => world.claude.runs('turn').length;
  const start = () =>
    startApp({
      world,
      before: ({ control, context }) => control.answerNextDialog(`${context.services.folders.home}/Documents/Telvano`),
    });
  return { world, tasks, start };
}

test('its unfinished tasks wait for the user’s yes, and he for none of them', async () => {
  const { world, tasks, start } = copiedRoot();
  const first = await start();
  const { page } = first;
  await question(page).waitFor();
  await page.getByText('Una tarjeta en proceso').waitFor();
  await page.getByText('aún no la has permitido').first().waitFor();
  await page.keyboard.press('Escape');
  await write(page, 1, 'Hola');
  await expect.poll(async () => (await onScreen(page))[1]?.at(-1)).toBe('Done.');
  expect(tasks()).toBe(1);
  await first.main(({ context }) => void setImmediate(() => context.shell.lifecycle.quit()));
  await first.exitCode;

  const { page: next } = await startApp({ world });
  await next.getByText('3 chats con una tarea sin terminar').waitFor();
  expect(tasks()).toBe(1);
  await next.click('#confirmYes');
  // One of them in a workspace that was never opened.
  const unanswered = () =>
    chatFile(world)
      .chats()
      .filter(({ messages }) => messages?.at(-1)?.role === 'user');
  await expect.poll(unanswered, { timeout: 20_000 }).toEqual([]);
  const ofManager = () => next.evaluate(() => localStorage.getItem('zuvHistory'));
  await expect.poll(ofManager).toContain('Done.');
});

test('after a no they are stopped on disk, and no later start asks or goes on', async () => {
  const { world, tasks, start } = copiedRoot();
  const first = await start();
  await question(first.page).waitFor();
  await first.page.click('#confirmNo');
  const stops = () =>
    chatFile(world)
      .chats()
      .map(({ userStopped }) => userStopped);
  await expect.poll(stops).toEqual([1, 1, 1]);
  const card = () => Object.values(storedBoard(world).value.boards[0]?.cards ?? {})[0];
  await expect.poll(() => card()?.runState).toBe('idle');
  await first.main(({ context }) => void setImmediate(() => context.shell.lifecycle.quit()));
  await first.exitCode;

  const { page } = await startApp({ world });
  await page.waitForFunction(() => window.zuv.chatState.panels.every(({ _layoutConvId }) => !_layoutConvId));
  await page.waitForTimeout(3000);
  const isAsked = await page.getByText(/tarea sin terminar|tarjeta en proceso/).isVisible();
  expect([tasks(), isAsked]).toEqual([0, false]);
});

test('the user’s own go on at once, also when nobody tells what is new', async () => {
  const world = setDesk(createWorld(), { uno: ['a'], dos: ['c'] }, [cut('a'), cut('c')]);
  await startApp({
    world,
    before: ({ context }) => context.registry.wrap('ws:meet', () => () => new Promise(() => {})),
  });
  await expect.poll(() => world.claude.runs('turn').length).toBe(2);
});
