// What happens by itself while forty agents work: the look after their cards, and the overview that tells of them.
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { goTo } from '../at-desk.ts';
import { boardOf, putBoard } from '../board-file.ts';
import type { Kit } from '../kit.ts';
import { card } from '../tasks.ts';
import { besideLimit, type Figure, median } from './figures.ts';
import { inWindow, longChats } from './window.ts';

const AGENTS = 40;
const WORKSPACES = 12;
const CARDS = 500;
const MESSAGES = 100;
const TIMES = 21;
/** One frame. */
const LIMIT_MS = 16;

/** With the layout that follows. */
const timesOf = (page: Page, name: 'kbKeepWorkingTick' | 'renderZuvBoard') =>
  page.evaluate(
    async ([name, times]) => {
      const taken: number[] = [];
      for (let n = 0; n < times; n++) {
        const start = performance.now();
        window.zuv[name]();
        // Reading a box makes the browser lay out at once, so the layout caused by the call falls
        // inside the measured time.
        document.body.getBoundingClientRect();
        taken.push(performance.now() - start);
        // Lets the page paint and come to rest, so the next call does not pay for this one.
        await new Promise((later) => setTimeout(later, 100));
      }
      return taken;
    },
    [name, TIMES] as const,
  );

export async function benchManager(kit: Kit): Promise<Figure[]> {
  const chats = longChats(AGENTS, MESSAGES);
  const ids = chats.map(({ id }) => id);
  const names = Array.from({ length: WORKSPACES }, (_, n) => `Espacio ${n}`);
  // Dealt out in turn: Espacio 0 gets chats 0, 12, 24 and 36. The first four workspaces have four
  // agents and the other eight have three.
  const spaces = Object.fromEntries(names.map((name, n) => [name, ids.filter((_, at) => at % WORKSPACES === n)]));
  // The 500 cards go round the 40 agents, so the first twenty have 13 cards each and the rest 12.
  const cards = Array.from({ length: CARDS }, (_, n) => card(`k${n}`, { agentConvId: ids[n % AGENTS] }));
  const [ticks, renders] = await inWindow(
    kit,
    spaces,
    chats,
    async ({ page }) => {
      // Every agent has its panel.
      for (const name of names.toReversed()) {
        // Going through them in reverse ends at Espacio 0. The pause gives each workspace time to
        // build its panels before the next.
        await goTo(page, name);
        await pause(500);
      }
      await page.click('.brandlabel');
      await pause(1000);
      // The two run one after the other, so neither disturbs the times of the other.
      return [await timesOf(page, 'kbKeepWorkingTick'), await timesOf(page, 'renderZuvBoard')];
    },
    (world) => putBoard(world, boardOf({ progress: cards })),
  );
  return [
    besideLimit(`a look after ${CARDS} cards`, median(ticks ?? []), LIMIT_MS),
    besideLimit('the longest of them', Math.max(...(ticks ?? [])), LIMIT_MS),
    besideLimit(`the overview, ${AGENTS} agents`, median(renders ?? []), LIMIT_MS),
  ];
}
