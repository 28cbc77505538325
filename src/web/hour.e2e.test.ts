// Somebody works from a browser on a slow line, as fast as a human hand. Each of his words stands once, where he meant it.
import * as fs from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { goTo, panelAt } from '../../test/at-desk.ts';
import { storedBoard } from '../../test/board-file.ts';
import { chatFile, said } from '../../test/conversations.ts';
import { storedWorkspaces } from '../../test/desk.ts';
import { pointAtRoot } from '../../test/profile.ts';
import { playAgent } from '../../test/standins/mind.ts';
import { startWeb } from '../../test/web.ts';
import { createWorld, type World } from '../../test/world.ts';
import { dispText } from '../conversations/message-kinds.ts';
import { zuvPaths } from '../workspaces/main/index.ts';
import { readDurableMap } from './main/stores/durable-map.ts';

/** How long each request is held up, in ms. */
const DELAY = 250;
/** The time for a key and for a thought, in ms. */
const [KEY, THOUGHT] = [40, 1000];
/** How far one turn of the wheel goes, in px. More than a panel shows would pass over messages. */
const TURN = 200;

const LENGTH = 400;
const MINUTES = Array.from({ length: LENGTH }, (_, at) =>
  said(`Punto ${at}${' y otro'.repeat(at % 9)}`, { role: at % 2 ? 'assistant' : 'user' }),
);

/** What he writes, and where it has to stand in the end. */
const MEANT = {
  workspace: 'Casa nueva',
  messages: [['Primero la fruta', 'Hola!', '¿Qué falta?', 'Nada más', 'Dos cosas\nen una'], ['Ordena la lista']],
  rule: 'Responde siempre en español, independientemente del idioma en que escriba el usuario. Y de usted.',
  board: 'Tablero de casa',
  card: { title: 'Pintar fuera', text: 'Toda la valla\nde azul', agent: 'Acta', model: 'claude-haiku-4-5' },
};
const UNSENT = 'sin mandar todavía';

/** The notices that only tell what is going on. Any other would want something of him. */
const TELLING = /^(Sin guardar: queda como borrador\.|Nueva tarjeta en .*|Tu mensaje saldrá cuando compra\.txt .*)$/;

const type = (page: Page, text: string) => page.keyboard.type(text, { delay: KEY });
const think = (page: Page) => page.waitForTimeout(THOUGHT);

async function press(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key, { delay: KEY });
}

/** Types words of which the first letter and the last come to mind when the others are there. */
async function typeAround(page: Page, words: string): Promise<void> {
  await type(page, words.slice(1, -1));
  await press(page, 'Home');
  await type(page, words.slice(0, 1));
  await press(page, 'End');
  await type(page, words.slice(-1));
}

const composerAt = (page: Page, index: number) => panelAt(page, index).locator('textarea');

/** A new server with one old chat. Its agent sorts what it is given, and notes what it is told. */
function settle() {
  const world = createWorld();
  pointAtRoot(world);
  world.claude.signIn();
  fs.mkdirSync(zuvPaths(world.root).data, { recursive: true });
  chatFile(world).put([{ id: 'acta', title: 'Acta', titleCustom: true, updatedAt: 1, messages: MINUTES }]);
  const told: string[] = [];
  playAgent(world.claude, ({ stdin }) => {
    const tasks = stdin.matchAll(/"task":("(?:[^"\\]|\\.)*")/g);
    told.push(...Array.from(tasks, ([, task = '']) => JSON.parse(task)));
    const [file] = /\/\S+compra\.txt/.exec(stdin) ?? [];
    if (!file) return [{ do: 'say', text: 'Leído.' }];
    return [
      { do: 'shell', command: `sort '${file}' > ordenada.txt` },
      { do: 'say', text: 'Aquí está [la compra ordenada](ordenada.txt).' },
    ];
  });
  return { world, told };
}

/** Notes all that is told in front of the page. */
async function noteNotices(page: Page): Promise<() => Promise<string[]>> {
  const notices = await page.evaluateHandle(() => {
    const told = new Set<string>();
    const look = () => {
      for (const { textContent } of document.querySelectorAll('#web-notice p, #toast')) told.add(textContent ?? '');
    };
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true, characterData: true });
    return told;
  });
  return () => notices.evaluate((told) => [...told].filter(Boolean));
}

const minutesOf = (page: Page) => panelAt(page, 0).locator('.messages');

/** The numbers of the messages in view. */
const inView = (page: Page) =>
  minutesOf(page).evaluate((list) => {
    const { top, bottom } = list.getBoundingClientRect();
    const isInView = (box: DOMRect) => box.bottom > top && box.top < bottom;
    return [...list.querySelectorAll('.msg')]
      .filter((message) => isInView(message.getBoundingClientRect()))
      .map(({ textContent }) => Number(/\d+/.exec(textContent ?? '')?.[0]));
  });

/** Turns the wheel, and looks once the view is at rest. It may have nowhere to go yet. */
async function turnWheel(page: Page): Promise<void> {
  const resting = minutesOf(page).evaluate(async (list) => {
    const [from, end] = [list.scrollTop, performance.now() + 400];
    let last = from;
    do {
      last = list.scrollTop;
      await new Promise(requestAnimationFrame);
    } while (performance.now() < end && (list.scrollTop === from || list.scrollTop !== last));
  });
  await page.mouse.wheel(0, -TURN);
  await resting;
}

/** Reads an old chat from its end to its start. */
async function readMinutes(page: Page): Promise<void> {
  await page.click('#historyBtn');
  await page.locator('#historyItems').getByText('Acta').click();
  await minutesOf(page)
    .getByText(`Punto ${LENGTH - 1}`)
    .waitFor();
  await minutesOf(page).hover();
  const read = new Set<number>();
  let first = LENGTH;
  while (first > 0) {
    const seen = await inView(page);
    for (const at of seen) read.add(at);
    // The view never goes back by itself.
    expect(seen[0]).toBeLessThanOrEqual(first);
    first = seen[0] ?? 0;
    await turnWheel(page);
  }
  expect(read.size).toBe(LENGTH);
}

async function writeMessages(page: Page): Promise<void> {
  await composerAt(page, 0).click();
  await type(page, 'Primero la fruta');
  await press(page, 'Enter');
  await typeAround(page, 'Hola!');
  await press(page, 'Enter');
  await typeAround(page, '¿Qué falta?');
  await think(page);
  await press(page, 'Enter');
  await type(page, 'Nada más');
  await panelAt(page, 0).getByRole('button', { name: 'Enviar' }).click();
  await type(page, 'Dos cosas');
  await press(page, 'Shift+Enter');
  await type(page, 'en una');
  await press(page, 'Enter');
  await type(page, 'sin mandar');
}

/** Gives an agent a file, and takes home what it makes of that. */
async function haveListSorted(page: Page): Promise<void> {
  await composerAt(page, 1).click();
  await type(page, 'Ordena ');
  await page.click('#web-tools-open');
  const choosing = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: 'Adjuntar archivos' }).click();
  await (await choosing).setFiles({ name: 'compra.txt', mimeType: 'text/plain', buffer: Buffer.from('pera\najo\n') });
  await type(page, 'la lista');
  await press(page, 'Enter');
  const downloading = page.waitForEvent('download');
  await page.getByText('la compra ordenada', { exact: true }).click();
  expect(fs.readFileSync(await (await downloading).path(), 'utf8')).toBe('ajo\npera\n');
}

/** Renames the workspace behind "⋯", and once more in its own menu. Words wait in a composer meanwhile. */
async function renameWorkspace(page: Page): Promise<void> {
  await composerAt(page, 0).click();
  await type(page, ' todavía');
  await page.click('#web-tools-open');
  const label = 'Espacio de trabajo › Renombrar espacio de trabajo';
  await page.getByLabel('Menú de aplicación').selectOption({ label });
  await type(page, 'Casa');
  await press(page, 'Enter');
  await page.locator('#wsInView', { hasText: 'Casa' }).waitFor();
  await page.locator('#wsList').getByText('Casa').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Renombrar' }).click();
  await type(page, 'Casa nueva');
  await think(page);
  await press(page, 'Enter');
  await page.locator('#wsInView', { hasText: 'Casa nueva' }).waitFor();
  await press(page, 'Escape');
}

/** Changes a rule, thinks better of it, and changes it in another way. */
async function changeRule(page: Page): Promise<void> {
  const rule = page.locator('#nonNegList .word-open').first();
  const text = page.locator('.editor-card textarea');
  await page.click('#tbPrompts');
  await rule.click();
  await text.click();
  await press(page, 'Control+End');
  await type(page, ' Casi');
  await press(page, 'Escape');
  await rule.getByText('borrador').click();
  await page.getByText('Descartar borrador').click();
  await page.getByText('Recuperar borrador').waitFor();
  await text.click();
  await press(page, 'Control+End');
  await type(page, ' Y de usted.');
  await think(page);
  await page.locator('.editor-card').getByText('Guardar').click();
  await text.waitFor({ state: 'detached' });
}

/** Empties the board's name, and goes on from the one that it gets for that. */
async function renameBoard(page: Page): Promise<void> {
  const name = page.locator('#kbBoardName');
  await page.click('#tbKanban');
  await page.click('#kbBoards');
  await page.locator('#kbBoardsMenu').getByText('Tablero 1').click();
  await expect.poll(() => name.inputValue()).toBe('Tablero 1');
  await name.click();
  await press(page, 'Control+a', 'Delete');
  await think(page);
  await press(page, 'Enter');
  await expect.poll(() => name.inputValue()).toBe('Tablero');
  await name.click();
  await press(page, 'End');
  await type(page, ' de casa');
  await think(page);
  await press(page, 'Enter');
}

async function openCard(page: Page): Promise<void> {
  await page.locator('#kbBoard .kb-card-title').dblclick();
  await page.locator('#kbEdContent').waitFor();
}

async function writeCard(page: Page): Promise<void> {
  await press(page, 'Control+n');
  await type(page, 'Pintar');
  await press(page, 'Enter');
  await openCard(page);
  await page.click('#kbEdContent');
  await typeAround(page, 'Toda la valla');
  await press(page, 'Enter');
  await type(page, 'de azul');
  await page.click('#kbEdTitle');
  await press(page, 'End');
  await type(page, ' fuera');
  for (const [field, words] of [
    ['#kbAgentSearch', 'acta'],
    ['#kbModelSearch', 'haiku'],
  ] as const) {
    await page.click(field);
    await type(page, words);
    await page.locator('.kb-agent-item.highlighted:visible', { hasText: new RegExp(words, 'i') }).waitFor();
    await think(page);
    await press(page, 'Enter');
  }
  await press(page, 'Escape');
  await page.locator('#kbEdContent').waitFor({ state: 'hidden' });
}

const isOwn = (text: string) => !text.startsWith('Punto ');

/** What the server has on disk. */
function stored(world: World): typeof MEANT {
  const { panels = [], name = '' } = storedWorkspaces(world)[0] ?? {};
  const chats = chatFile(world).chats();
  const messages = panels.flatMap((id) => {
    const chat = chats.find((one) => one.id === id);
    const texts = chat?.messages?.filter(({ role }) => role === 'user').map(dispText);
    return texts ? [texts.filter(isOwn)] : [];
  });
  const [rule] = JSON.parse(readDurableMap(fs, join(world.profile, 'web')).items.get('nonneg') ?? '[]');
  const [board] = storedBoard(world).value.boards;
  const [card] = Object.values(board?.cards ?? {});
  const lines = card?.content
    ?.replace(/<div>/g, '\n')
    .replace(/<[^>]*>/g, '')
    .replaceAll('&nbsp;', ' ')
    .trim();
  return {
    workspace: name,
    messages,
    rule: rule?.text,
    board: board?.name,
    card: { title: card?.title, text: lines, agent: card?.agentTitle, model: card?.model },
  } as typeof MEANT;
}

/** What a browser shows, from the board on. */
async function shown(page: Page): Promise<typeof MEANT> {
  const board = await page.inputValue('#kbBoardName');
  await openCard(page);
  const text = await page.locator('#kbEdContent').innerText();
  const title = await page.inputValue('#kbEdTitle');
  const agent = await page.inputValue('#kbAgentSearch');
  const model = await page.inputValue('#kbModelSearch');
  await press(page, 'Escape');
  await page.locator('#kbEdContent').waitFor({ state: 'hidden' });
  await page.click('#tbPrompts');
  await page.locator('#nonNegList .word-open').first().click();
  const rule = await page.inputValue('.editor-card textarea');
  await press(page, 'Escape');
  await page.locator('.editor-card').waitFor({ state: 'detached' });
  await goTo(page, MEANT.workspace);
  await composerAt(page, 0).waitFor();
  const texts = (at: number) => panelAt(page, at).locator('.msg.user .msg-text').allInnerTexts();
  return {
    workspace: await page.locator('#wsInView').innerText(),
    messages: [(await texts(0)).filter(isOwn), await texts(1)],
    rule,
    board,
    card: { title, text, agent, model },
  };
}

test('an hour from a browser on a slow line leaves every word once, where it was meant', async () => {
  const { world, told } = settle();
  const web = await startWeb({ world });
  web.line.delay = DELAY;
  const page = await web.open();
  const notices = await noteNotices(page);

  await readMinutes(page);
  await writeMessages(page);
  await haveListSorted(page);
  await renameWorkspace(page);
  await changeRule(page);
  await renameBoard(page);
  await writeCard(page);

  await expect.poll(() => stored(world)).toEqual(MEANT);
  expect(told.toSorted()).toEqual(MEANT.messages.flat().toSorted());
  expect((await notices()).filter((notice) => !TELLING.test(notice))).toEqual([]);
  const other = await web.open();
  const card = { ...MEANT.card, agent: 'Acta  —  Casa nueva', model: 'Claude · Haiku 4.5' };
  expect(await shown(other)).toEqual({ ...MEANT, card });
  expect(await composerAt(other, 0).inputValue()).toBe(UNSENT);
  for (const tab of [page, other]) expect(await tab.locator('#web-tools textarea').count()).toBe(0);
}, 600_000);
