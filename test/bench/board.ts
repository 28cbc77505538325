// The board in the real window: 2,000 cards under the user's hand, and what the save of a large one holds up.
import * as fs from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { quickGeneration, sealEnvelope } from '../../src/base/main/two-copy-envelope.ts';
import { zuvPaths } from '../../src/workspaces/main/index.ts';
import { eventually } from '../attach.ts';
import { boardOf, putBoard as putDocument } from '../board-file.ts';
import { put } from '../files.ts';
import type { Kit } from '../kit.ts';
import { card } from '../tasks.ts';
import type { World } from '../world.ts';
import { besideLimit, type Figure, median, percentile } from './figures.ts';
import { longestTask, watchMain } from './saving.ts';
import { inWindow, type Running } from './window.ts';

export const CARDS = 2_000;
const COLUMNS = ['waiting', 'progress', 'review', 'done'];
const TIMES = 9;
const DRAG_MOVES = 400;
/**
 * A pause in milliseconds after a measured action, so that work it leaves behind does not fall
 * into the next measurement.
 */
const UNDER_WAY = 1_000;
const AT_WORK = 500;
const CHANGES = 100;
const BETWEEN_CHANGES = 100;
/** The text of a card, in characters: as people write them, and for a board of 10 MB. */
const SHORT = 600;
const LONG = 5_000;

export function putBoard(world: World, length = SHORT): void {
  const line = '<div>El formulario no valida el <b>correo</b>… añade también el teléfono 📞.</div>';
  // Whole lines are repeated, so that the markup stays closed: a line has 82 characters, so 600
  // gives 8 lines and 656 characters, and 5,000 gives 61 lines and 5,002.
  const content = line.repeat(Math.ceil(length / line.length));
  const ids = Array.from({ length: CARDS }, (_, n) => `k${n}`);
  const cards = ids.map((id, n) => {
    // Cards are dealt out in turn, 500 to a column: `k5` goes to the second one, `progress`.
    const column = COLUMNS[n % COLUMNS.length];
    return { id, title: `Tarjeta ${n}`, content, images: [], priority: 'med', column, createdAt: n, updatedAt: n };
  });
  // A card's column is told twice, in the card and in `cardOrder`; both come from the same list,
  // so they agree.
  const board = {
    id: 'b1',
    name: 'Todo',
    cols: COLUMNS.map((id) => ({ id, title: id, color: '#888888' })),
    cards: Object.fromEntries(cards.map((card) => [card.id, card])),
    cardOrder: Object.fromEntries(
      COLUMNS.map((id) => [id, cards.filter(({ column }) => column === id).map((card) => card.id)]),
    ),
  };
  const value = { boards: [board], activeBoard: 'b1', docId: 'bench' };
  put(zuvPaths(world.root).data, { 'kanban.json': sealEnvelope(1, value).toString() });
}

/** From the click to the end of the first frame that shows the cards. */
export async function timeToOpen(page: Page): Promise<number> {
  // The clock runs inside the page, so the way between Playwright and the browser is not counted.
  const time = await page.locator('#tbKanban').evaluate(async (tab: HTMLElement) => {
    const start = performance.now();
    tab.click();
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector('#kbBoard .kb-card'));
    // A frame callback runs before its frame is painted; a timer set in it normally fires after
    // that.
    await new Promise((painted) => setTimeout(painted));
    return performance.now() - start;
  });
  await pause(UNDER_WAY);
  return time;
}

/** The key that takes the first card one place down, with the layout that follows. */
async function timeToRepaint(page: Page): Promise<number> {
  const time = await page
    .locator('#kbBoard .kb-card')
    .first()
    .evaluate((card: HTMLElement) => {
      // The focus is moved before the clock starts, so its cost stays out of the time.
      card.focus();
      const start = performance.now();
      card.dispatchEvent(
        new KeyboardEvent('keydown', { key: 'ArrowDown', altKey: true, bubbles: true, cancelable: true }),
      );
      // `dispatchEvent` returns when the listeners have run, but layout would wait for the next
      // frame. Asking for a rectangle forces it now, within the measured time.
      document.body.getBoundingClientRect();
      return performance.now() - start;
    });
  await pause(UNDER_WAY);
  return time;
}

/** The times between two frames while a card is taken over all columns, there and back. */
async function framesOfDrag(page: Page): Promise<number[]> {
  const board = await page.locator('#kbBoard').boundingBox();
  const card = await page.locator('#kbBoard .kb-card').first().boundingBox();
  if (!board || !card) throw new Error('There is no card to drag.');
  await page.mouse.move(card.x + card.width / 2, card.y + 10);
  await page.mouse.down();
  // Not awaited here: the page has to record while the mouse moves below. The promise settles
  // after the button is released.
  const recording = page.evaluate(async () => {
    const times: number[] = [];
    let dragging = true;
    // Listening on the window in the capture phase hears the release before a handler further down
    // can stop it.
    addEventListener('pointerup', () => (dragging = false), { capture: true, once: true });
    while (dragging) times.push(await new Promise(requestAnimationFrame));
    // Timestamps become differences, one fewer than the frames: 0, 16 and 48 give 16 and 32.
    return times.slice(1).map((time, at) => time - Number(times[at]));
  });
  for (let move = 1; move <= DRAG_MOVES; move++) {
    // The cosine runs through two full waves: `way` is 1 at moves 100 and 300, and 0 at 200 and
    // 400. The card thus crosses the board and returns twice, slowing down at each edge.
    const way = (1 - Math.cos((move / DRAG_MOVES) * 4 * Math.PI)) / 2;
    // The pointer stays 20 pixels inside the left and right edges, and between 30 and 70 percent
    // of the height.
    await page.mouse.move(board.x + 20 + way * (board.width - 40), board.y + board.height * (0.3 + 0.4 * way));
  }
  await page.mouse.up();
  return recording;
}

async function measureHand({ page }: Running): Promise<Figure[]> {
  // The first opening is kept apart, since later ones may profit from what it has loaded.
  const first = await timeToOpen(page);
  const opened: number[] = [];
  const repainted: number[] = [];
  for (let time = 0; time < TIMES; time++) {
    // The board has to be closed first, or `timeToOpen` would find the old cards at once.
    await page.keyboard.press('Escape');
    opened.push(await timeToOpen(page));
    repainted.push(await timeToRepaint(page));
  }
  return [
    besideLimit(`opening ${CARDS} cards, first time`, first, 150),
    besideLimit(`opening ${CARDS} cards`, median(opened), 150),
    besideLimit('repaint after one changed card', median(repainted), 16),
    besideLimit('frame of a drag, 95 of 100', percentile(await framesOfDrag(page), 95), 32),
  ];
}

/** The times between two frames while cards change all the time, as they do when many agents work on them. */
async function framesOfChanges({ page }: Running): Promise<number[]> {
  // This also waits out the pause after the opening, so those frames are not among the recorded
  // ones.
  await timeToOpen(page);
  return page.evaluate(
    async ([changes, pause]) => {
      const times: number[] = [];
      let isOver = false;
      const note = (time: number) => {
        times.push(time);
        if (!isOver) requestAnimationFrame(note);
      };
      requestAnimationFrame(note);
      for (let change = 0; change < changes; change++) {
        // The first card is looked up again each time, because the last change has moved the
        // former one down.
        const first = document.querySelector<HTMLElement>('#kbBoard .kb-card');
        first?.focus();
        const key = { key: 'ArrowDown', altKey: true, bubbles: true, cancelable: true };
        first?.dispatchEvent(new KeyboardEvent('keydown', key));
        // 100 changes with 100 ms between them keep the recording going for at least ten seconds.
        await new Promise((later) => setTimeout(later, pause));
      }
      isOver = true;
      return times.slice(1).map((time, at) => time - Number(times[at]));
    },
    [CHANGES, BETWEEN_CHANGES] as const,
  );
}

function putCardsAtWork(world: World): void {
  const content = '<div>El formulario no valida el <b>correo</b>.</div>'.repeat(16);
  const cards = Array.from({ length: AT_WORK }, (_, n) => card(`k${n}`, { content }));
  putDocument(world, boardOf({ progress: cards }));
}

async function measureSaves(app: Running): Promise<Figure[]> {
  const { page, world } = app;
  const generation = () => quickGeneration(fs, join(zuvPaths(world.root).data, 'kanban.json'));
  await timeToOpen(page);
  const heldUp = await watchMain(app);
  const main: number[] = [];
  const still: number[] = [];
  // The yardstick is the time to turn the loaded board into JSON once; loading it is not counted.
  const asJson = await page.evaluate(() => {
    const answer = window.api.kbLoadSync();
    const start = performance.now();
    JSON.stringify(answer);
    return performance.now() - start;
  });
  for (let time = 0; time < TIMES; time++) {
    // The result is dropped on purpose: this call clears what held up the main process before the
    // change.
    await heldUp();
    const change = async () => {
      // Read before the change, because the save may be over by the time `timeToRepaint` returns,
      // and a later reading would wait for a save that never comes.
      const before = generation();
      await timeToRepaint(page);
      await eventually('the save', () => generation() > before);
      // Work that follows the write still belongs to this save, so the watch goes on a little
      // longer.
      await pause(UNDER_WAY);
    };
    still.push(await longestTask(page, change));
    main.push(await heldUp());
  }
  // The median shows the usual save; the maximum keeps one bad save among the nine from being
  // hidden.
  return [
    besideLimit('main loop, saving 10 MB', median(main), 50),
    besideLimit('main loop, the worst of these', Math.max(...main), 50),
    {
      name: 'page still, saving 10 MB',
      unit: 'ms',
      value: median(still),
      yardstick: { name: 'the board as JSON', value: asJson },
    },
  ];
}

/**
 * Each measurement has a window and a board of its own, so the changes of one do not reach the
 * next.
 */
export async function benchBoard(kit: Kit): Promise<Figure[]> {
  const spaces = { uno: [null] };
  const frames = await inWindow(kit, spaces, [], framesOfChanges, putCardsAtWork);
  return [
    besideLimit(`frame with ${AT_WORK} cards at work, 95 of 100`, percentile(frames, 95), 50),
    ...(await inWindow(kit, spaces, [], measureHand, (world) => putBoard(world))),
    ...(await inWindow(kit, spaces, [], measureSaves, (world) => putBoard(world, LONG))),
  ];
}
