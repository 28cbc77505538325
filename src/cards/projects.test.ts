// Two projects with cards of the same titles, and a chat of that title that somebody else reads.
import { expect, test } from 'vitest';
import { type CardScene, openCards } from '../../test/cards.ts';
import { memoryStorage } from '../../test/runner.ts';
import { card } from '../../test/tasks.ts';
import { HOUR, MINUTE } from '../base/durations.ts';
import type { KanbanCard } from '../board/records.ts';
import type { ChatMessage } from '../conversations/records.ts';
import type { Workspace } from '../workspaces/records.ts';
import { REASONS } from './watchdog/texts.ts';

const PROJECTS = ['tienda', 'blog'];
const TITLES = ['Actualiza las dependencias', 'Revisión de contratos'];
const SHARED = 'ana';

const spaceOf = (name: string, ...panels: string[]): Workspace => ({ id: name, name, folder: `/data/${name}`, panels });

const planned = (id: string, fields: Partial<KanbanCard>) =>
  card(id, { agentConvId: '', column: 'waiting', runState: 'idle', executionId: undefined, ...fields });

/** What outlives a page: the chats with their titles and histories, by id. */
type Chats = Map<string, { title: string; history: ChatMessage[] }>;

function openDay(cards: KanbanCard[], chats: Chats, scene: CardScene) {
  const world = openCards(cards, {
    ...scene,
    shared: [SHARED],
    runner: { outcome: {}, storage: scene.runner?.storage },
  });
  for (const [id, { title, history }] of chats) world.addAgent(id, history, title);
  world.parts.watchdog.start();
  world.parts.play.start();
  return world;
}

test('a week of ▶ and restarts: each card is done in its project, and the other person reads none of them', async () => {
  const spaces = [spaceOf('tienda', SHARED), spaceOf('blog')];
  const storage = memoryStorage();
  const chats: Chats = new Map([[SHARED, { title: 'Revisión de contratos', history: [] }]]);
  const cards = PROJECTS.flatMap((workspaceId) =>
    TITLES.map((title, at) => planned(`${workspaceId}${at}`, { title, workspaceId, workspaceName: workspaceId })),
  );
  cards.push(planned('sueldo', { title: 'Revisión de contratos', content: 'El sueldo de Ana baja' }));

  for (let day = 0; day < 5; day++) {
    const world = openDay(cards, chats, { spaces, runner: { storage } });
    const { parts, clock, asked, index, agent } = world;
    parts.play.kbRunCards(cards.slice(day, day + 3), { unpark: true });
    // On some days the page ends while cards are on their way.
    await clock.advance(day % 2 ? 0 : MINUTE);
    for (let turn = 0; turn < asked.length; turn++) {
      const [id] = cards.flatMap(({ id, runReqId }) => (runReqId === asked[turn]?.request.reqId ? id : []));
      await asked[turn]?.answer(`Está hecha.\n@@ZUV:kanban_done:[${id}]@@\n@@ZUV:summary:Hecha@@`);
      await clock.advance(MINUTE);
    }
    for (const { id, title = id } of index)
      chats.set(id, { title, history: agent(id).host.history() as ChatMessage[] });
    for (const one of cards) one.runReqId = null;
  }
  const last = openDay(cards, chats, { spaces, runner: { storage } });
  await last.clock.advance(HOUR);

  const homes = cards.map(({ agentConvId }) => spaces.find(({ panels }) => panels.includes(agentConvId))?.name);
  expect(homes.slice(0, 4)).toEqual(['tienda', 'tienda', 'blog', 'blog']);
  expect(cards.map(({ runState }) => runState)).toEqual(cards.map(() => 'done'));
  expect(chats.get(SHARED)?.history).toHaveLength(0);
});

test('a card whose user has chosen the shared chat goes there', async () => {
  const chosen = planned('k1', { title: 'Acta', agentConvId: SHARED });
  const world = openDay([chosen], new Map([[SHARED, { title: 'Ana', history: [] }]]), {});
  world.parts.play.kbRunCards([chosen]);
  await world.clock.advance(MINUTE);
  expect(world.asked.map(({ request }) => request.convId)).toEqual([SHARED]);
});

test('a card that was dragged into "En proceso" and whose agent was deleted goes to the user, and ▶ starts it in its project', async () => {
  const dragged = planned('k1', {
    agentConvId: 'gone',
    column: 'progress',
    workspaceId: 'blog',
    workspaceName: 'blog',
  });
  const spaces = [spaceOf('tienda'), spaceOf('blog')];
  const { parts, clock, order } = openDay([dragged], new Map(), { spaces });
  await clock.advance(5 * MINUTE);
  expect([order.review, dragged.revisarMotivo]).toEqual([['k1'], REASONS.noAgent]);
  parts.play.kbRunCards([dragged], { unpark: true });
  await clock.advance(MINUTE);
  expect(spaces.map(({ panels }) => panels)).toEqual([[], [dragged.agentConvId]]);
});

test('a card keeps its workspace with a chat that could be of several', async () => {
  const spaces = PROJECTS.map((name) => ({ id: name, name, panels: [] }));
  const [title = ''] = TITLES;
  const open = planned('k1', { title, workspaceId: 'blog', workspaceName: 'blog' });
  const { parts, clock, index } = openDay([open], new Map([['old', { title, history: [] }]]), { spaces });
  Object.assign(index[0] ?? {}, { folder: null });
  parts.play.kbRunCards([open]);
  await clock.advance(MINUTE);
  expect(open).toMatchObject({ agentConvId: 'old', workspaceId: 'blog' });
});

test('a card whose agent is taken away while it works stays with that agent, and the manager does not begin it', async () => {
  const taken = planned('k1', { workspaceId: 'tienda', workspaceName: 'tienda' });
  const { parts, clock, asked, order } = openDay([taken], new Map(), { spaces: [spaceOf('tienda')] });
  parts.play.kbRunCards([taken]);
  await clock.advance(MINUTE);
  Object.assign(taken, { agentConvId: '', agentTitle: '' });
  await clock.advance(HOUR);
  await asked[0]?.answer('Está hecha.\n@@ZUV:kanban_done:[k1]@@\n@@ZUV:summary:Hecha@@');
  await clock.advance(HOUR);
  expect([asked.length, order.done]).toEqual([1, ['k1']]);
});

test.each([
  ['gone', '', {}, 'su espacio de trabajo no existe: elige un agente'],
  ['gone', 'old', {}, 'su espacio de trabajo no existe: elige otro agente'],
  ['blog', '', { hasFolder: async () => false }, 'no se puede usar la carpeta de su espacio'],
])(
  'a card of the workspace "%s" with the agent "%s", where nobody can work, says why and is done nowhere else',
  async (workspaceId, agentConvId, agents, reason) => {
    const lost = planned('k1', { workspaceId, workspaceName: workspaceId, agentConvId });
    const { parts, clock, asked, order, toasts } = openDay(
      [lost],
      new Map([['old', { title: 'Archivo', history: [] }]]),
      {
        spaces: [spaceOf('tienda'), spaceOf('blog')],
        ports: {
          agents: { open: async () => undefined, hasFolder: async () => true, claim: () => undefined, ...agents },
        },
      },
    );
    parts.play.kbRunCards([lost]);
    await clock.advance(HOUR);
    const told = expect.stringContaining(reason);
    expect([asked, order.review, lost.revisarMotivo, toasts]).toEqual([[], ['k1'], told, [told]]);
  },
);
