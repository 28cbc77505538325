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

/**
 * Compares the view in a second browser with the page it shows, in delay and in kilobytes, and
 * gathers these figures with the server's own costs. `benchWeb` awaits one measurement after
 * another, so that they do not compete for the machine. Those that need a running server go
 * through `onServer`, with the workspaces and chats to start from. They share the mutable `sent`,
 * bytes counted by path, and `line`, its speed, so the order of steps inside a measurement
 * matters.
 */
const CLICKS = 40;
const MESSAGES = 9;
const CHANGES = 9;
const LOOKS = 25;
const SECONDS_AT_WORK = 5;
const KB = 1000;
/**
 * A pause in ms for what an act has set off. Bytes that arrive later than this are not counted for
 * a changed text.
 */
const UNDER_WAY = 400;
/** Of each request, in ms, and bytes a second: a train, or a hotel. */
const SLOW_LINE = { delay: 300, rate: 50 * KB };

const menu = { selector: '.kb-ctx', text: '' };

/** From the press until the panel's menu is there. */
async function timesToMenu(page: Page, server: Page): Promise<number[]> {
  const times: number[] = [];
  for (let click = 0; click < CLICKS; click++) {
    const press = () => page.locator('.panel .messages').last().click({ button: 'right' });
    times.push(await timeToShow(page, 'pointerdown', menu, press));
    // The menu is closed from the server's page, then awaited in the page being timed. Without
    // that wait, the next round could find the old menu and report a time far too short.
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
      // Only the value of the first text node is replaced, so no element comes or goes. An element
      // without text is left as it is.
      const changed = document.createTreeWalker(element, NodeFilter.SHOW_TEXT).nextNode();
      if (changed) changed.nodeValue = text;
    }, text);

/** How old what the tab shows is, looked at again and again while agents tell the time. */
const agesOf = (tab: Page) =>
  tab.evaluate(async (looks) => {
    const ages: number[] = [];
    for (let look = 0; look < looks; look++) {
      await new Promise((passed) => setTimeout(passed, 200));
      // Takes the 13-digit millisecond times that stand before ".ts" in the text. The newest one
      // counts: at 1700000002500, a newest time of 1700000001000 gives an age of 1500 ms. With no
      // time in view the maximum is -Infinity and the age Infinity, so an empty view cannot pass
      // for a fresh one.
      const times = document.querySelector('#web-root')?.textContent.match(/\d{13}(?=\.ts)/g) ?? [];
      ages.push(Date.now() - Math.max(...times.map(Number)));
    }
    return ages;
  }, LOOKS);

async function measureView(app: Served): Promise<Figure[]> {
  const { page, line, sent } = app;
  const tab = await app.openTab();
  await pause(SETTLED);
  // Copied before the fetch of `/snapshot` below, which would otherwise add its own bytes to the
  // first view. Scripts, styles and fonts are left out.
  const first = Object.entries(sent).filter(([path]) => !/\.(js|css|woff2)$/.test(path));
  const whole = await tab.evaluate(async () => (await (await fetch('/snapshot')).blob()).size);
  // The counter only grows, so the cost of an act is a difference: from 120,000 to 123,500 bytes
  // is 3.5 KB. The act must itself wait until its bytes have gone out.
  const onTheLine = async (act: () => Promise<unknown>) => {
    const before = Number(sent['/events']);
    await act();
    return (Number(sent['/events']) - before) / KB;
  };
  const changes: number[] = [];
  for (let change = 0; change < CHANGES; change++) {
    changes.push(
      await onTheLine(async () => {
        // The number makes each text differ from the one before; the same text again would be no
        // change to send.
        await changeText(page, '.msg', `Otro texto, el número ${change}`);
        await pause(UNDER_WAY);
      }),
    );
  }
  // From here on the agents add to `/events` themselves, so the single changes had to be counted
  // before.
  await setToWork(app);
  const atWork = (await onTheLine(() => pause(SECONDS_AT_WORK * 1000))) / SECONDS_AT_WORK;
  // Both are taken while the agents work, first the tab and then the page, never at the same time.
  const [inTab, inPage] = [await timesToMenu(tab, page), await timesToMenu(page, page)];
  const frames = await framesWhileTyping(tab);
  // Changes the shared object in place, and the line stays slow from here on. Whatever needs the
  // fast line comes before this.
  Object.assign(line, SLOW_LINE);
  await pause(SETTLED);
  const ages = await agesOf(tab);
  const snapshot = { name: 'the whole view', value: whole / KB };
  return [
    {
      name: 'press to its menu, 95 of 100',
      unit: 'ms',
      value: percentile(inTab, 95),
      yardstick: { name: 'on the server', value: percentile(inPage, 95) },
      limit: 150,
    },
    besideLimit('frame while typing, 95 of 100', percentile(frames, 95), 32),
    besideLimit('age of the view on a slow line', percentile(ages, 95), 2000),
    besideLimit('sent for the first view', first.reduce((sum, [, bytes]) => sum + bytes, 0) / KB, 60, 'KB'),
    { name: 'sent for one changed text', unit: 'KB', value: median(changes), yardstick: snapshot, limit: 1 },
    { name: `sent for ${WORKING} agents, a second`, unit: 'KB', value: atWork, yardstick: snapshot, limit: 4 },
  ];
}

/** From Enter until the message stands in the chat. */
async function measureEnter({ page, world, openTab }: Served): Promise<Figure> {
  world.claude.always('reply');
  const tab = await openTab();
  const timesIn = async (where: Page, name: string) => {
    const times: number[] = [];
    for (let turn = 0; turn < MESSAGES; turn++) {
      // Name and turn make the text unique, so that an earlier message cannot be taken for this
      // one.
      const text = `Mensaje ${name} ${turn}.`;
      await where.locator('.panel textarea').fill(text);
      await pause(UNDER_WAY);
      times.push(await timeToShow(where, 'keydown', { selector: '.msg', text }, () => where.keyboard.press('Enter')));
      // Asked of the server's page even when the tab did the typing. The next message waits until
      // this turn is over.
      await page.waitForFunction(() => !window.zuv.chatState.panels[0]?.busy);
      await pause(UNDER_WAY);
    }
    return median(times);
  };
  const value = await timesIn(tab, 'de lejos');
  const yardstick = { name: 'on the server', value: await timesIn(page, 'de cerca') };
  return { name: 'Enter to its message', unit: 'ms', value, yardstick, limit: 250 };
}

async function measureHold(app: Served): Promise<Figure[]> {
  await app.openTab();
  await pause(SETTLED);
  // The watch starts once the tab has settled, so that connecting it does not count as sending
  // cards.
  const heldUp = await watchMain(app);
  await timeToOpen(app.page);
  const first = await heldUp();
  const changes: number[] = [];
  for (let change = 0; change < CHANGES; change++) {
    await changeText(app.page, '.kb-card', `Otra tarjeta ${change}`);
    await pause(UNDER_WAY);
    changes.push(await heldUp());
  }
  // For the changes the worst counts, not the median: a single long hold is already felt.
  return [
    besideLimit(`main loop, sending ${CARDS} cards`, first, 16),
    besideLimit('main loop, sending a changed text', Math.max(...changes), 16),
  ];
}

export async function benchWeb(kit: Kit): Promise<Figure[]> {
  const chats = longChats(WORKING + 1);
  const spaces = { uno: chats.map(({ id }) => id) };
  // These chats and the large one are handed over for the commit alone and stand in no workspace,
  // so they add to what is stored and not to the panels.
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
