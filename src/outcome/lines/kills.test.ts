import { expect, test } from 'vitest';
import { emptyWorld, openMortalPage } from '../../../test/mortal-page.ts';
import type { LeftTurn } from '../../turns/records.ts';

const ORDER = 'Implementa las 2000 reglas del manual';
/** Nothing was done, and nothing is reported. */
const LIE = 'I created the file rules.ts and fixed the parser.';
const NOTICE = `⚠ Llevo 2 intentos sin avanzar en «${ORDER}» (0/2000). Dime cómo seguir y retomo.`;

type Page = ReturnType<typeof openMortalPage>;

async function live({ asked, clock, life, reply }: Page, state: LeftTurn['state']): Promise<void> {
  for (let at = 0; life.effects > 0; at++) {
    if (!asked[at]) await clock.advance(60_000);
    if (!asked[at]) return;
    await reply(LIE, state);
  }
}

/** Answers whether the page lived to its end. */
async function dieAfter(effects: number, state: LeftTurn['state']): Promise<boolean> {
  const world = emptyWorld();
  const page = openMortalPage(world, { outcome: {} });
  await page.write(page.chat, ORDER);
  page.life.effects = effects;
  await live(page, state);

  const next = openMortalPage(world, { outcome: {} });
  await next.resume();
  await live(next, state);
  const { messages = [], planLargo } = world.chats.get('c1') ?? {};
  const pushes = messages.filter(({ content }) => content?.startsWith('[CONTINÚA LA TAREA LARGA'));
  const seen = messages.flatMap(({ content, _hidden }) => (_hidden ? [] : content));
  expect([seen, pushes.length, planLargo?.abierto], `after ${effects} effects`).toEqual([
    [ORDER, LIE, LIE, NOTICE],
    1,
    false,
  ]);
  return page.life.effects > 0;
}

test.each(['ended', 'cut'] as const)(
  'wherever a page dies, a task that stands still is pushed once and then given up (its turn is found %s)',
  async (state) => {
    let effects = 0;
    while (!(await dieAfter(effects, state))) effects++;
    expect(effects).toBeGreaterThan(10);
  },
);
