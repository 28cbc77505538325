// The whole application as a user with chats and workspaces finds it, and what they do first.
import { existsSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Conversation } from '../src/conversations/records.ts';
import { type AppOptions, startApp } from './app.ts';
import { chatFile, said } from './conversations.ts';
import { type Spaces, setDesk } from './desk.ts';
import { createWorld, type World } from './world.ts';

export const answered = (id: string): Conversation => ({
  id,
  title: `Chat ${id}`,
  updatedAt: 1,
  messages: [said(`pregunta ${id}`), said(`respuesta ${id}`, { role: 'assistant' })],
});

export const panelAt = (page: Page, index: number) => page.locator('.panel').nth(index);

export async function write(page: Page, index: number, text: string): Promise<void> {
  await panelAt(page, index).locator('textarea').fill(text);
  await page.keyboard.press('Enter');
}

/** Waits until the main process has all that the page had written: it takes the page's calls in order. */
export const written = (page: Page) => page.evaluate(() => window.api.liveReqs());

export const onScreen = (page: Page) =>
  page.$$eval('.panel', (panels) =>
    panels.map((panel) => [...panel.querySelectorAll('.msg > :is(.md, .msg-text)')].map((text) => text.textContent)),
  );

export const onDisk = (world: World, id?: string) =>
  (existsSync(chatFile(world).path) ? chatFile(world).chats() : [])
    .find((chat) => !id || chat.id === id)
    ?.messages?.map(({ content }) => content);

export async function choose(page: Page, index: number, entry: string): Promise<void> {
  await panelAt(page, index)
    .locator('.messages')
    .click({ button: 'right', position: { x: 30, y: 30 } });
  await page.getByRole('menuitem', { name: entry }).click();
}

export async function atDesk(spaces: Spaces, options?: AppOptions) {
  const chats = Object.values(spaces).flatMap((panels) => panels.flatMap((id) => (id ? answered(id) : [])));
  const app = await startApp({ ...options, world: setDesk(createWorld(), spaces, [...chats, answered('closed')]) });
  // The boot does not wait for the chats, and a panel takes no message until its own is there.
  await app.page.waitForSelector('.panel');
  await app.page.waitForFunction(() => window.zuv.chatState.panels.every(({ _layoutConvId }) => !_layoutConvId));
  const gatedRun = async () => {
    await expect.poll(() => app.world.claude.runs('turn').at(-1)?.waitingAt).toBe('work');
    return Number(app.world.claude.runs('turn').at(-1)?.pid);
  };
  const holdNextTurn = () =>
    app.world.claude.script([
      { do: 'read', path: 'notes.md' },
      { do: 'gate', name: 'work' },
      { do: 'say', text: 'Listo.' },
    ]);
  return { ...app, gatedRun, holdNextTurn };
}

export async function goTo(page: Page, workspace: string): Promise<void> {
  await page.click('#wsMenuBtn');
  await page.locator('#wsList').getByText(workspace, { exact: true }).click();
}
