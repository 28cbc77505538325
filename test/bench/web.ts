// The application on a server, used from a second browser: how far the view there lags behind the page, and what goes over
// the line.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Kit } from '../kit.ts';
import { CARDS, putBoard, timeToOpen } from './board.ts';
import { framesWhileTyping, setToWork, timeToShow, WORKING } from './chats.ts';
import { chatOfSize, SMALL_CHATS } from './conversations.ts';
import { besideLimit, type Figure, median, percentile } from './figures.ts';
import { watchMain } from './saving.ts';
import { onServer, type Served } from './served.ts';
import { measureCapture, measureCommit, measureJournal, measureStarts } from './web-costs.ts';
import { longChats, SETTLED } from './window.ts';

const CLICKS = 60;
const MESSAGES = 15;
const CHANGES = 15;
const SECONDS_AT_WORK = 5;
const KB = 1000;
const UNDER_WAY = 500;

const menu = { selector: '.kb-ctx', text: '' };

/** From the press until the panel's menu is there. */
async function timesToMenu(page: Page, server: Page): Promise<number[]> {
  const times: number[] = [];
  for (let click = 0; click < CLICKS; click++) {
    const press = () => page.locator('.panel .messages').last().click({ button: 'right' });
    times.push(await timeToShow(page, 'pointerdown', menu, press));
    await server.keyboard.press('Escape');
    await page.locator(menu.selector).waitFor({ state: 'detached' });
    await pause(UNDER_WAY);
  }
  return times;
}

const changeText = (page: Page, selector: string, text: string) =>
  page
    .locator(selector)
    .first()
    .evaluate((element, text) => {
      const changed = document.createTreeWalker(element, NodeFilter.SHOW_TEXT).nextNode();
      if (changed) changed.nodeValue = text;
    }, text);

async function measureView(app: Served): Promise<Figure[]> {
  const { page, sent } = app;
  const tab = await app.openTab();
  await pause(SETTLED);
  const first = Object.entries(sent).flatMap(([path, bytes]) => (/\.(js|css|woff2)$/.test(path) ? [] : bytes));
  const whole = await tab.evaluate(async () => (await (await fetch('/snapshot')).blob()).size);
  const onTheLine = async (act: () => Promise<unknown>) => {
    const before = Number(sent['/events']);
    await act();
    return (Number(sent['/events']) - before) / KB;
  };
  const changes: number[] = [];
  for (let change = 0; change < CHANGES; change++) {
    changes.push(
      await onTheLine(async () => {
        await changeText(page, '.msg', `Otro texto, el número ${change}`);
        await pause(UNDER_WAY);
      }),
    );
  }
  await setToWork(app);
  const atWork = (await onTheLine(() => pause(SECONDS_AT_WORK * 1000))) / SECONDS_AT_WORK;
  const [inTab, inPage] = [await timesToMenu(tab, page), await timesToMenu(page, page)];
  const frames = await framesWhileTyping(tab);
  const snapshot = { name: 'the whole view', value: whole / KB };
  return [
    {
      name: `a menu, ${WORKING} agents, 95 of 100`,
      unit: 'ms',
      value: percentile(inTab, 95),
      yardstick: { name: 'on the server', value: percentile(inPage, 95) },
      limit: 150,
    },
    besideLimit(`frame 95 of 100, ${WORKING} agents at work`, percentile(frames, 95), 32),
    besideLimit('first view, without scripts', first.reduce((sum, bytes) => sum + bytes, 0) / KB, 60, 'KB'),
    { name: 'line, one changed text', unit: 'KB', value: median(changes), yardstick: snapshot, limit: 1 },
    { name: `line, ${WORKING} agents, a second`, unit: 'KB', value: atWork, yardstick: snapshot, limit: 4 },
  ];
}

/** From Enter until the message stands in the chat. */
async function measureEnter({ page, world, openTab }: Served): Promise<Figure> {
  world.claude.always('reply');
  const tab = await openTab();
  const timesIn = async (where: Page, name: string) => {
    const times: number[] = [];
    for (let turn = 0; turn < MESSAGES; turn++) {
      const text = `Mensaje ${name} ${turn}.`;
      await where.locator('.panel textarea').fill(text);
      await pause(UNDER_WAY);
      times.push(await timeToShow(where, 'keydown', { selector: '.msg', text }, () => where.keyboard.press('Enter')));
      await page.waitForFunction(() => !window.zuv.chatState.panels[0]?.busy);
      await pause(UNDER_WAY);
    }
    return median(times);
  };
  const value = await timesIn(tab, 'de lejos');
  const yardstick = { name: 'on the server', value: await timesIn(page, 'de cerca') };
  return { name: 'Enter to the message in the chat', unit: 'ms', value, yardstick, limit: 250 };
}

async function measureHold(app: Served): Promise<Figure[]> {
  await app.openTab();
  await pause(SETTLED);
  const heldUp = await watchMain(app);
  await timeToOpen(app.page);
  const first = await heldUp();
  const changes: number[] = [];
  for (let change = 0; change < CHANGES; change++) {
    await changeText(app.page, '.kb-card', `Otra tarjeta ${change}`);
    await pause(UNDER_WAY);
    changes.push(await heldUp());
  }
  return [
    besideLimit(`main loop, first view of ${CARDS} cards`, first, 16),
    besideLimit('main loop, a changed text there', Math.max(...changes), 16),
  ];
}

export async function benchWeb(kit: Kit): Promise<Figure[]> {
  const chats = longChats(WORKING + 1);
  const spaces = { uno: chats.map(({ id }) => id) };
  const others = Array.from({ length: SMALL_CHATS }, (_, n) => chatOfSize(`small${n}`, 0.2));
  const empty = { uno: [null] };
  return [
    ...(await onServer(kit, spaces, chats, measureView)),
    await onServer(kit, empty, [], measureEnter),
    await onServer(kit, spaces, [...chats, chatOfSize('large', 20), ...others], measureCommit),
    await measureJournal(kit),
    ...(await onServer(kit, empty, [], measureCapture, putBoard)),
    ...(await onServer(kit, empty, [], measureHold, putBoard)),
    await measureStarts(kit),
  ];
}
