/*
 * Ends a page after a given number of effects while it handles a reply, opens a second page on
 * what is left, and checks that the card and its chat agree. Only the world, with its chats,
 * storage and clock, and the desk with the cards' text pass from one page to the next. The second
 * page resumes, sweeps and looks for pending lines before the check. The number of effects grows
 * from 0 until a page outlives its reply.
 */
import { expect, test } from 'vitest';
import { openCardBoard } from '../../../test/card-board.ts';
import { emptyWorld, openMortalPage, type World } from '../../../test/mortal-page.ts';
import { card, user } from '../../../test/tasks.ts';
import type { RunnerPorts } from '../../turns/runner/ports.ts';
import { createStartSweep } from '../lifecycle/start-sweep.ts';
import { kbNormalize } from '../live/normalize.ts';
import type { KanbanCard } from '../records.ts';
import { createSessionState } from '../session/state.ts';
import { createAnswerLines } from './index.ts';

/** The cards on disk. */
interface Desk {
  cards: string;
}

const linesIn = ({ chats }: World) =>
  [...chats.values()].flatMap(({ messages = [] }) => messages.flatMap(({ appRk }) => appRk ?? []));

function openPage(world: World, desk: Desk) {
  const cards: KanbanCard[] = JSON.parse(desk.cards);
  for (const one of cards) if (one.runState === 'running') one.runReqId = null;
  const { board, ports } = openCardBoard(cards, world.clock);
  // Needs the page that is set further down, so nothing may save before openMortalPage has
  // returned.
  const save = () =>
    page.act(() => {
      kbNormalize(ports.live.KB, world.clock);
      desk.cards = JSON.stringify(cards);
    });
  board.save = save;
  ports.save = save;
  const lines = createAnswerLines({
    session: { live: ports.live, state: createSessionState(), saveKanban: save, kbWriteNow: (() => true) as never },
    clock: world.clock,
    storage: world.storage,
    convLinesOnDisk: async (keys) => ({ ok: true, lines: keys.filter((key) => linesIn(world).includes(key)) }),
    repaint() {},
  });
  const { kbConfirmaLineaDeTarjetas } = lines;
  const cardLines = { kbConfirmaLineaDeTarjetas, lineaSinGuardar: () => 0, reintentaGuardarLinea() {} };
  const verifyTurn = () => ({ ok: true, issues: [], styleOnly: false });
  const page = openMortalPage(world, {
    board,
    cardLines: cardLines as Partial<RunnerPorts['cardLines']> as RunnerPorts['cardLines'],
    outcome: { verifyTurn },
  });
  return { ...page, lines, sweep: createStartSweep(ports) };
}

/** Answers whether the page lived to its end. */
async function dieAfter(effects: number, reply: string, column: string): Promise<boolean> {
  const world = emptyWorld();
  const desk = { cards: JSON.stringify([card('k1', { agentConvId: 'c1' })]) };
  const page = openPage(world, desk);
  page.panel.history.push(user('Pinta', { kbCardIds: ['k1'] }));
  page.runner.runs.start(page.host, { automatic: false });
  await world.clock.advance(0);
  // Set only after the turn has started, so that the page ends during the reply or after it, not
  // while starting.
  page.life.effects = effects;
  await page.reply(reply);
  await world.clock.advance(1000);

  const next = openPage(world, desk);
  await next.resume();
  await world.clock.advance(60_000);
  // The sweep comes after the resumed page has had a minute to go on by itself, and the check for
  // lines after both.
  next.sweep();
  await next.lines.kbCuraTarjetasPendientes();
  const [one]: KanbanCard[] = JSON.parse(desk.cards);
  const lines = linesIn(world);
  // A page that died before it wrote a line has left none to show, and a line that is pending is not there.
  const { rk, rkPend = '' } = one?.doneAnswer ?? {};
  // Two ends are right: a review line is still to be written, or the confirmed key is that of the
  // last line in the chats and no pending key has its line there unnoticed.
  const isRight = one?.lineaRevisarPendiente || (rk === lines.at(-1) && !lines.includes(rkPend));
  expect([one?.column, isRight], `after ${effects} effects`).toEqual([column, true]);
  // Effects left over mean that the page did all its work without being cut off, which ends the
  // caller's loop.
  return page.life.effects > 0;
}

test.each([
  ['closes', 'Pintada\n@@ZUV:kanban_done:[k1]@@', 'done'],
  ['parks', '@@ZUV:await_user:¿De qué color la pinto?@@', 'review'],
])(
  'wherever a page dies whose reply %s a card, the card ends with a line of its chat',
  async (_what, reply, column) => {
    let effects = 0;
    while (!(await dieAfter(effects, reply, column))) effects++;
    // Guards against a loop that proves nothing: budgets of 0 and 1 must both have run out before
    // a page lived.
    expect(effects).toBeGreaterThan(1);
  },
);
