import { expect, test } from 'vitest';
import { directive, openAgents } from '../../test/agent-world.ts';
import { memoryBoard, openRunner, openStored } from '../../test/runner.ts';
import type { AgentWorld } from './directives/index.ts';
import { AUTO_CHAIN_MAX } from './ports.ts';

type World = ReturnType<typeof openAgents>;
type Chat = ReturnType<World['add']>;

const thanks = (target: string) => `Gracias.${directive('send_to_agent', { target, message: '¡Gracias a ti!' })}`;
const stopLines = ({ seen }: Chat) => seen.filter(([call]) => call === 'showStopLine').length;
const waiting = ({ panel }: Chat) => panel.queue.map(({ msg }) => msg.content);

/** Answers every turn, also those that follow from it. */
function talker({ asked, clock }: World, reply: (chat: string) => string) {
  let seen = 0;
  return async function talk(): Promise<number> {
    const before = seen;
    for (; seen < asked.length && seen - before < 100; seen++) {
      const turn = asked[seen];
      await turn?.answer(reply(turn.request.convId ?? ''));
      await clock.advance(10);
    }
    return seen - before;
  };
}

async function openFriends(scripted?: Partial<AgentWorld>) {
  const world = openAgents(scripted);
  const [ana, eva] = [world.add([], 'Ana'), world.add([], 'Eva')];
  const talk = talker(world, (chat) => thanks(chat === 'Ana' ? 'Eva' : 'Ana'));
  await world.write(ana, 'Da las gracias a Eva');
  return { ...world, ana, eva, talk, turns: await talk() };
}

test.each<[how: string, goOn: (friends: Awaited<ReturnType<typeof openFriends>>) => unknown, chains: number]>([
  ['writes there', ({ write, eva }) => write(eva, 'Vale'), 2],
  [
    'hands it on with its button',
    ({ runner, eva }) => eva.panel.queue.forEach(({ msg }) => void runner.queue.steerNow(eva.host, msg)),
    1,
  ],
])('two agents that thank each other stop, and go on when the user %s', async (_how, goOn, chains) => {
  const friends = await openFriends();
  const { ana, eva, talk, turns, told, clock } = friends;
  expect(turns).toBe(1 + AUTO_CHAIN_MAX);
  expect([waiting(ana), waiting(eva), stopLines(ana), stopLines(eva)]).toEqual([[], ['¡Gracias a ti!'], 0, 1]);
  expect(told.at(-1)).toEqual([expect.stringMatching(/^queued a message for “Eva”: it waits there for a word/)]);
  await clock.advance(3_600_000);
  expect([await talk(), stopLines(eva)]).toEqual([0, 1]);

  await goOn(friends);
  await clock.advance(0);
  // What has waited opens a chain of its own, and so does what the user wrote.
  expect([await talk(), await talk()]).toEqual([chains * (1 + AUTO_CHAIN_MAX), 0]);
});

test('what waits for the user outlives a restart, with its line, and still waits', async () => {
  const { eva, storage, clock } = await openFriends();
  const next = openRunner({ storage, board: { ...memoryBoard(), kbBorrada: (id) => id === 'k1' } }, clock);
  const again = openStored(next, 'Eva', eva.disk.chats.get('Eva'));
  // It does not count as something that the chat still owes.
  again.panel.queue.push({ msg: { role: 'user', content: '', text: 'Una borrada', kbCard: 'k1', ts: 0 } });
  await next.runner.queue.panelDrainOne(again.host);
  await next.runner.queue.panelDrainOne(again.host);
  expect([waiting(again), stopLines(again), next.asked.length]).toEqual([['¡Gracias a ti!'], 1, 0]);
  await next.write(again, 'Sigue');
  await next.asked[0]?.answer('Hecho');
  expect(next.asked.at(-1)?.request.messages?.at(-1)?.content).toBe('¡Gracias a ti!');
});

test('agents that help each other for long are not stopped while their user speaks with them', async () => {
  const world = openAgents();
  const [ana] = [world.add([], 'Ana'), world.add([], 'Eva')];
  const talk = talker(world, (chat) => (chat === 'Ana' ? thanks('Eva') : 'De nada.'));
  for (let day = 0; day < 3 * AUTO_CHAIN_MAX; day++) {
    await world.write(ana, `Parte ${day}`);
    expect(await talk()).toBe(2);
  }
});

const countsIn = (world: World) =>
  world.chats.all().map(({ history, panel }) => {
    const messages = new Set([...history(), ...panel.queue.map(({ msg }) => msg)]);
    return [...messages].flatMap(({ _injected, _relevos }) => (_injected ? [_relevos] : []));
  });

test('all that one reply writes to others has one count, which goes by its task alone', async () => {
  const world = openAgents({ manager: () => manager.host });
  const [ana, eva] = [world.add([], 'Ana'), world.add([], 'Eva')];
  const manager = world.chat([], 'gestor');
  Object.assign(manager.host, { mode: 'manager' });
  const toAll = [
    directive('send_to_agent', { target: 'Eva', message: 'Uno' }),
    directive('new_agent', { task: 'Dos' }),
    directive('inject', 'Tres'),
  ].join('');
  await world.runner.queue.sendInjectedMessage(ana.host, 'Reparte', { relays: 3 });
  await world.clock.advance(0);
  await world.asked[0]?.answer(toAll);
  expect(countsIn(world)).toEqual([[3], [4], [4], [4]]);

  await world.write(ana, 'Otra vez');
  await world.asked.at(-1)?.answer(directive('send_to_agent', { target: 'Eva', message: 'Cuatro' }));
  const ofManager = world.asked.find(({ request }) => request.convId === 'gestor');
  await ofManager?.answer(directive('route', { workspace: 'Uno', message: 'Cinco' }));
  expect(countsIn(world)).toEqual([[3, 5], [4, 1], [4], [4]]);
  expect(eva.panel.busy).toBe(true);
});

test('a new agent that is one too many keeps its task in a chat that is stored', async () => {
  const world = openAgents();
  const ana = world.add([], 'Ana');
  await world.runner.queue.sendInjectedMessage(ana.host, 'Reparte', { relays: AUTO_CHAIN_MAX });
  await world.clock.advance(0);
  await world.asked[0]?.answer(directive('new_agent', { task: 'Pinta' }));
  const added = world.chats.all()[1];
  expect([world.asked.length, added?.panel.queue.map(({ msg }) => msg.content)]).toEqual([1, ['Pinta']]);
  expect([added?.keys().queue, world.storage.getItem('panelQueues')]).toEqual([
    expect.any(String),
    expect.stringContaining('"Pinta"'),
  ]);
  for (const { msg } of added?.panel.queue ?? []) if (added) world.runner.queue.steerNow(added, msg);
  await world.clock.advance(0);
  expect(world.asked[1]?.request.messages?.map(({ content }) => content)).toContain('Pinta');
});

test('what an agent reads of another chat neither counts as a message nor lets the count begin anew', async () => {
  const world = openAgents();
  const ana = world.add([], 'Ana');
  const eva = world.add([{ role: 'user', content: 'Hola' }], 'Eva');
  await world.runner.queue.sendInjectedMessage(ana.host, 'Mira', { relays: 3 });
  await world.clock.advance(0);
  for (const _again of Array(2 * AUTO_CHAIN_MAX)) {
    await world.asked.at(-1)?.answer(`Leo.${directive('read_agent', { chat: 'Eva' })}`);
    await world.clock.advance(10);
  }
  expect(world.asked).toHaveLength(1 + 2 * AUTO_CHAIN_MAX);
  await world.asked.at(-1)?.answer(directive('send_to_agent', { target: 'Eva', message: 'Visto' }));
  expect([...eva.panel.history, ...eva.panel.queue.map(({ msg }) => msg)].at(-1)?._relevos).toBe(4);
});
