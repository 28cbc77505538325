import { expect, test } from 'vitest';
import { emptyWorld, openMortalPage, type World } from '../../../test/mortal-page.ts';
import { memoryBoard } from '../../../test/runner.ts';
import { card, user } from '../../../test/tasks.ts';
import type { KanbanCard } from '../../board/records.ts';

/** The board on disk. */
interface Desk {
  cards: string;
}

function openPage(world: World, desk: Desk) {
  const cards: KanbanCard[] = JSON.parse(desk.cards);
  for (const one of cards) if (one.runState === 'running') one.runReqId = null;
  const board = memoryBoard(cards);
  board.save = () => page.act(() => Object.assign(desk, { cards: JSON.stringify(cards) }));
  const verifyTurn = () => ({ ok: true, issues: [], styleOnly: false });
  const page = openMortalPage(world, { board, outcome: { verifyTurn } });
  return page;
}

const block = (id: string, text: string) => `@@ZUV:delivery:[${id}]@@\n${text}\n@@ZUV:end_delivery@@\n`;

interface Scene {
  order?: string;
  cardIds: string[];
  /** What the agent answers, turn by turn. */
  replies: string[];
  /** What the user sees in the end. */
  shown: string[];
  onCards: string[];
}

const SCENES: Record<string, Scene> = {
  'a plain order': { cardIds: [], replies: ['Pintada'], shown: ['Pintada'], onCards: [] },
  'a long task': {
    order: 'Revisa 300 fichas',
    cardIds: [],
    replies: ['Uno\n@@ZUV:progreso:200/300@@', 'Dos\n@@ZUV:progreso:300/300@@'],
    shown: ['Uno\n\nDos'],
    onCards: [],
  },
  'a long task with a card': {
    order: 'Revisa 300 fichas',
    cardIds: ['k1'],
    replies: ['Uno\n@@ZUV:progreso:200/300@@', 'Dos\n@@ZUV:progreso:300/300@@\n@@ZUV:kanban_done:[k1]@@'],
    shown: ['Uno\n\nDos'],
    onCards: ['Uno\n\nDos'],
  },
  'a card': {
    cardIds: ['k1'],
    replies: ['Pintada\n@@ZUV:kanban_done:[k1]@@'],
    shown: ['Pintada'],
    onCards: ['Pintada'],
  },
  'a reply that the provider cut': {
    cardIds: [],
    replies: ['Empiezo. Connection closed mid-response.', 'Pintada'],
    shown: ['Empiezo. Connection closed mid-response.', 'Pintada'],
    onCards: [],
  },
  'two cards, one after the other': {
    cardIds: ['k1', 'k2'],
    replies: [
      `${block('k1', 'Pintada')}${block('k2', 'Empiezo')}@@ZUV:kanban_done:[k1]@@`,
      `${block('k2', 'Barrido')}@@ZUV:kanban_done:[k2]@@`,
    ],
    shown: ['Barrido'],
    onCards: ['Pintada', 'Barrido'],
  },
};

/** Answers whether the page lived to its end. */
async function dieAfter(
  effects: number,
  { order = 'Haz esto', cardIds, replies, shown, onCards }: Scene,
): Promise<boolean> {
  const world = emptyWorld();
  const desk = { cards: JSON.stringify(cardIds.map((id) => card(id, { agentConvId: 'c1', title: order }))) };
  let given = 0;
  async function work(page: ReturnType<typeof openPage>): Promise<void> {
    for (let at = 0; at < page.asked.length && page.life.effects > 0; at++)
      await page.reply(replies[given++] ?? 'Otra vez');
  }
  const page = openPage(world, desk);
  page.panel.history.push(user(order, cardIds.length > 0 ? { kbCardIds: cardIds } : {}));
  page.runner.runs.start(page.host, { automatic: false });
  await world.clock.advance(0);
  page.life.effects = effects;
  await work(page);

  const next = openPage(world, desk);
  await next.resume();
  await world.clock.advance(60_000);
  await work(next);
  const { messages = [] } = world.chats.get('c1') ?? {};
  const cards: KanbanCard[] = JSON.parse(desk.cards);
  expect(
    {
      given,
      seen: messages.flatMap(({ content, _hidden }) => (_hidden ? [] : content)),
      pending: messages[0]?._taskPending,
      cards: cards.map(({ column, doneAnswer }) => column === 'done' && doneAnswer?.text),
    },
    `after ${effects} effects`,
  ).toEqual({ given: replies.length, seen: [order, ...shown], pending: false, cards: onCards });
  return page.life.effects > 0;
}

test.each(Object.entries(SCENES))(
  'wherever a page dies that delivers %s, its answer is kept once and nothing is done twice',
  async (_name, scene) => {
    let effects = 0;
    while (!(await dieAfter(effects, scene))) effects++;
    expect(effects).toBeGreaterThan(1);
  },
);
