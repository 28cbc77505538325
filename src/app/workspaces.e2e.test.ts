// Many workspaces in one window, while agents and other programs go on working.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { atDesk, goTo, onDisk, onScreen, panelAt, write } from '../../test/at-desk.ts';
import { said } from '../../test/conversations.ts';
import { rewriteLayout, setDesk, storedSpaces, storedWorkspaces } from '../../test/desk.ts';
import { createWorld, type World } from '../../test/world.ts';
import { zuvPaths } from '../workspaces/main/index.ts';
import type { Workspace } from '../workspaces/records.ts';

const WORKING = ['uno', 'dos', 'tres'];

test('agents answer in three workspaces while the user types in a fourth', async () => {
  const { page, world, main } = await atDesk({ uno: ['a'], dos: ['b'], tres: ['c'], cuatro: ['d', 'e'] });
  for (const [index, name] of WORKING.entries()) {
    await goTo(page, name);
    await panelAt(page, 0).locator('.msg').first().waitFor();
    world.claude.script([
      { do: 'gate', name },
      { do: 'read', path: 'notes.md' },
      { do: 'say', text: `Listo en ${name}.` },
    ]);
    await write(page, 0, `Trabaja en ${name}`);
    await expect.poll(() => world.claude.runs('turn')[index]?.waitingAt).toBe(name);
  }
  await goTo(page, 'cuatro');
  const composer = panelAt(page, 1).locator('textarea');
  await expect.poll(() => onScreen(page)).toEqual(['d', 'e'].map((id) => [`pregunta ${id}`, `respuesta ${id}`]));
  await composer.fill('[]');
  await page.keyboard.press('ArrowLeft');
  const blurs = await composer.evaluateHandle((field) => {
    const seen = { count: 0 };
    field.addEventListener('blur', () => seen.count++);
    return seen;
  });

  for (const [name, chat] of Object.entries({ tres: 'c', uno: 'a', dos: 'b' })) {
    world.claude.open(name);
    await page.keyboard.type(`${name} `, { delay: 20 });
    await expect.poll(() => onDisk(world, chat)?.slice(2)).toEqual([`Trabaja en ${name}`, `Listo en ${name}.`]);
  }
  await page.keyboard.type('fin');
  expect([await composer.inputValue(), await blurs.jsonValue()]).toEqual(['[tres uno dos fin]', { count: 0 }]);
  expect(world.claude.runs('turn').map(({ cwd }) => cwd)).toEqual(WORKING.map((name) => join(world.root, name)));

  // From here on a chat that was fetched again would fail to load.
  await main(({ context }) => context.registry.removeHandler('conv:get'));
  for (const name of WORKING) {
    await goTo(page, name);
    expect((await onScreen(page))[0]?.slice(2)).toEqual([`Trabaja en ${name}`, `Listo en ${name}.`]);
  }
  await goTo(page, 'cuatro');
  expect(await composer.inputValue()).toBe('[tres uno dos fin]');
});

const scrolled = (page: Page) =>
  page.$$eval('.panel > .messages', (lists) => lists.map(({ scrollTop, scrollHeight }) => [scrollTop, scrollHeight]));

test('long chats come back whole, each where it was left', async () => {
  const messages = Array.from({ length: 30 }, (_, n) => said(`mensaje ${n} ${'palabra '.repeat(n)}`));
  // Without an answer their agents would go on with them.
  const chats = ['a', 'b'].map((id) => ({ id, title: id, messages, userStopped: 1 as const }));
  const { page } = await startApp({ world: setDesk(createWorld(), { uno: ['a', 'b'], dos: [null] }, chats) });
  await expect.poll(() => page.locator('.msg').count()).toBe(60);
  await panelAt(page, 1).locator('textarea').press('PageUp');
  await page.keyboard.press('PageUp');
  await page.waitForFunction(() => window.zuv.chatState.panels[1]?.stick === false);
  const before = await scrolled(page);

  for (const name of ['dos', 'uno']) await goTo(page, name);
  expect(await scrolled(page)).toEqual(before);
  await expect.poll(() => page.locator('.msg-text:visible').count()).toBe(60);
  expect(await scrolled(page)).toEqual(before);
});

function photographed(world: World): string[][] {
  const { fotos } = JSON.parse(readFileSync(join(zuvPaths(world.root).data, 'kanban-recuerdo.json'), 'utf8')).value;
  const listOf = (json: string): Workspace[] => JSON.parse(JSON.parse(json).keys.workspaces);
  return fotos.map(({ json }: { json: string }) => listOf(json).map(({ name }) => name));
}

test.each(['during', 'after'])(
  'another program rewrites the layout under a dragged panel, noticed %s it',
  async (when) => {
    const { page, world, control } = await atDesk({ uno: ['a', 'b', 'c'] });
    const pointAt = async (index: number) => {
      const box = await panelAt(page, index).boundingBox();
      await page.mouse.move(Number(box?.x) + 60, Number(box?.y) + 60);
    };
    await expect.poll(() => storedWorkspaces(world)[0]?.grid).toBeDefined();
    await pointAt(0);
    await page.keyboard.down('Meta');
    await page.mouse.down();
    await pointAt(1);
    rewriteLayout(world, [
      { ...storedWorkspaces(world)[0], name: 'suyo' },
      { id: 'nuevo', name: 'nuevo', panels: ['closed'] },
    ]);
    if (when === 'during') {
      await control.choose('Ventana', 'Restablecer tamaños de chat');
      await expect.poll(() => storedSpaces(world)).toEqual({ uno: ['b', 'a', 'c'], nuevo: ['closed'] });
    }
    await pointAt(2);
    await page.mouse.up();
    await page.keyboard.up('Meta');

    await expect.poll(() => storedSpaces(world)).toEqual({ uno: ['b', 'c', 'a'], nuevo: ['closed'] });
    expect((await onScreen(page)).map(([first]) => first)).toEqual(['pregunta b', 'pregunta c', 'pregunta a']);
    expect(photographed(world)).toEqual([['suyo', 'nuevo']]);
  },
);
