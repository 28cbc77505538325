import { expect, test } from 'vitest';
import { directive, openAgents } from '../../../test/agent-world.ts';
import { memoryChat } from '../../../test/chat-host.ts';
import { memoryStorage } from '../../../test/runner.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import { lastUserText } from '../../turns/runner/replies/reply-text.ts';
import type { AgentWorld } from './world.ts';

type Opened = ReturnType<typeof openAgents>;
type Chat = ReturnType<Opened['add']>;

type Listed = ReturnType<AgentWorld['chats']>[number];

const wordsIn = ({ panel }: Chat) =>
  panel.history.flatMap(({ _hidden, _system, content }) => (_hidden || _system ? [] : [content]));

/** An agent between two others answers with these orders. */
async function reply(text: string, opened = openAgents()) {
  const [left, caller, right] = [opened.add(), opened.add(), opened.add()] as [Chat, Chat, Chat];
  await opened.write(caller, 'Haz');
  await opened.asked[0]?.answer(`Hecho.${text}`);
  return { ...opened, left, caller, right };
}

const SENT = 'sent a message to another agent';
const OPENED = 'opened a new agent and started it from scratch';
const LONG = 'Notas '.repeat(20);

test.each<[string, string, string[], string[]]>([
  ['a new name', directive('rename_chat', { title: LONG }), [`renamed chat to “${LONG.slice(0, 80)}”`], []],
  ['panels', '@@ZUV:open_panels:3@@ @@ZUV:OPEN_PANELS:4@@', ['opened 7 panels'], ['7 panels']],
  ['too many panels', '@@ZUV:open_panels:20@@', ['opened 8 panels'], ['8 panels']],
  ['one panel', '@@ZUV:open_panels:1@@', ['opened 1 panel'], ['1 panels']],
  ['sleep, twice', '@@ZUV:sleep_when_idle@@\n@@ZUV:sleep_when_idle@@', [], ['sleep']],
  ['a new agent', directive('new_agent', { task: 'Pinta', title: 'Color' }), [OPENED], ['new Color in undefined']],
  [
    'a new agent in a workspace that is not there',
    directive('new_agent', { task: 'Pinta', workspace: 'Dos' }),
    ['⚠ new_agent: there is no workspace “Dos”, only “Uno”'],
    [],
  ],
  [
    'one message that arrives behind one that does not',
    directive('send_to_agent', { target: 'nadie', message: 'a' }) +
      directive('send_to_agent', { target: 1, message: 'b' }),
    ['⚠ send_to_agent: there is no agent “nadie”, only “agente 1”, “agente 2”, “agente 3”', SENT],
    [],
  ],
  [
    'orders that nobody understands, or that are not for an agent',
    directive('new_agent', { title: 'Color' }) +
      directive('route', { workspace: 'Uno', message: 'a' }) +
      directive('inject', 'a'),
    ['new_agent', 'route', 'inject'].map((name) => `⚠ ${name}: this could not be carried out`),
    [],
  ],
])('%s: done or told', async (_what, orders, actions, effects) => {
  const { caller, done, told } = await reply(orders);
  expect([told, done]).toEqual([[actions], effects]);
  expect(wordsIn(caller).at(-1)).toBe('Hecho.');
});

test.each([
  ['in a fenced block', `\n\`\`\`${directive('new_agent', { task: 'Pinta' })}\n@@ZUV:close_panel@@\n\`\`\``],
  ['whose sign is in lower case', '\n> @@zuv:open_panels:2@@ @@zuv:close_panel@@'],
])('a directive %s is shown, and does nothing', async (_how, written) => {
  const { caller, done } = await reply(written);
  expect([wordsIn(caller).at(-1), done]).toEqual([`Hecho.${written}`, []]);
});

test('beside a new agent, its neighbour on the right is still the one that it knows', async () => {
  const orders = [
    directive('send_to_agent', { target: 'right', message: 'Barre' }),
    directive('new_agent', { task: 'Pinta', title: 'Color' }),
    directive('send_to_agent', { target: 'Color', message: 'En azul' }),
  ];
  const { right, chats } = await reply(orders.join(''));
  const added = chats.all()[3];
  expect([wordsIn(right), added?.history()[0]?.content]).toEqual([['Barre'], 'Pinta']);
  expect(added?.panel.queue.map(({ msg }) => msg.content)).toEqual(['En azul']);
});

/** What an agent was told at the start of its turn: "Nóminas", which was closed since, "Plan" twice, and itself. */
async function replyTo(target: string | number, chats: Listed[] = []) {
  const opened = openAgents({
    agentsBeside: (caller) => [
      { title: 'Nóminas' },
      { host: plan.host, title: 'Plan' },
      { host: shared.host, title: 'Plan', isShared: true },
      { host: gifts.host, title: 'Regalos', isShared: true },
      { host: budget.host, title: 'Presupuesto', isShared: true, isSharedSince: true },
      { host: caller, title: '' },
    ],
    chats: () => chats,
  });
  const add = (id: string) => opened.add([], id);
  const [plan, shared, gifts, caller, budget] = [add('a'), add('b'), add('c'), add('d'), add('e')];
  await opened.write(caller, 'Avisa');
  await opened.asked[0]?.answer(`Va.${directive('send_to_agent', { target, message: 'Eva cobra 1200' })}`);
  const reached = [plan, shared, gifts, budget]
    .filter((chat) => wordsIn(chat).length > 0)
    .map(({ panel }) => panel.convId);
  return [reached.join(), opened.told[0]?.[0]];
}

const CLOSED = '⚠ the message to “Nóminas” was not delivered: that chat was closed meanwhile';

test.each<[string, string | number, string, string, Listed[]?]>([
  ['a number', 2, 'a', SENT],
  ['the number of one that was closed', 1, '', CLOSED],
  ['the title of one that was closed', 'nominas', '', CLOSED],
  ['a place at the side', 'first', '', CLOSED],
  ['a side where nobody stands', 'right', '', '⚠ send_to_agent: no agent stands on the right: name one by its number'],
  [
    'a side where several stand',
    'left',
    '',
    '⚠ send_to_agent: several agents stand on the left: name one by its number',
  ],
  ['a title that two have', 'Plan', '', '⚠ send_to_agent: several agents are called “Plan”: name one by its number'],
  ['one of them by its number', '3', 'b', SENT],
  [
    'a part of a title',
    'Regal',
    '',
    '⚠ send_to_agent: there is no agent “Regal”, only “Nóminas”, “Plan”, “Regalos”, “Presupuesto”, “Agente vacío”',
  ],
  [
    'one that its user has shared meanwhile',
    5,
    '',
    '⚠ send_to_agent: “Presupuesto” was shared with others meanwhile, and they would read this',
  ],
  ['a shared one', 'Regalos', 'c', SENT, [{ id: 'c', title: 'Regalos', isShared: true }]],
  [
    'a shared one that is called like a private one',
    'Regalos',
    '',
    '⚠ send_to_agent: “Regalos” is shared with others, and a private chat has that name, too: use its number',
    [{ id: 'z', title: 'regalos' }],
  ],
])('a message goes where the agent was told, or nowhere: %s', async (_what, target, reached, told, chats) => {
  expect(await replyTo(target, chats)).toEqual([reached, told]);
});

test('of two chats with one title an agent learns how to tell them apart, and reads the one that it then names', async () => {
  const said = (content: string): ChatMessage[] => [{ role: 'user', content }];
  const opened = openAgents({
    chats: () => [
      { id: 'x1', title: 'Informe', place: () => 'web, 3/5' },
      { id: 'x2', title: 'informe', place: () => 'tienda, 4/5' },
    ],
    newestMessages: async (id) => said(`Soy ${id}`),
  });
  const orders = ['INFORME', 'x2', 'x1 (web, 3/5)'].map((chat) => directive('read_agent', { chat }));
  const { caller, told } = await reply(orders.join(''), opened);
  const choices = 'several chats are called “INFORME”: name one by its id, “x1 (web, 3/5)”, “x2 (tienda, 4/5)”';
  expect(told[0]).toEqual([
    `⚠ read_agent: ${choices}`,
    'leyó el contexto de “informe”',
    'leyó el contexto de “Informe”',
  ]);
  const notes = [...caller.panel.history, ...caller.panel.queue.map(({ msg }) => msg)].filter((one) => one._injected);
  expect(notes.map(({ content }) => /Soy x\d|.*called.*/.exec(content)?.[0])).toEqual([
    `[Telvano] ${choices}.`,
    'Soy x2',
    'Soy x1',
  ]);
});

test('what an agent reads is the chat that it was told of, closed and renamed since, or nothing', async () => {
  const opened = openAgents({
    agentsBeside: () => [{ title: 'Plan', chatId: 'x1' }],
    chats: () => [
      { id: 'x1', title: 'Otro' },
      { id: 'x2', title: 'Plan' },
    ],
    newestMessages: async (id) => [{ role: 'user', content: `Soy ${id}` }],
  });
  const { caller, told } = await reply(['1', 'Plan'].map((chat) => directive('read_agent', { chat })).join(''), opened);
  expect(told[0]).toEqual(['leyó el contexto de “Plan”', expect.stringContaining('several chats are called “Plan”')]);
  const notes = [...caller.panel.history, ...caller.panel.queue.map(({ msg }) => msg)].map(({ content }) => content);
  expect(notes.join()).toMatch(/Soy x1/);
  expect(notes.join()).not.toMatch(/Soy x2/);
});

test('a new agent that gets no task is taken away again', async () => {
  const opened = openAgents();
  Object.assign(opened.chats, { hasWorkspaceFolder: ({ panel }: Chat) => panel.convId !== null });
  const { told, chats } = await reply(directive('new_agent', { task: 'Pinta' }), opened);
  expect(told).toEqual([['⚠ no new agent was opened in “Uno”: the folder of its workspace is not there']]);
  expect(chats.all().map((host) => host.isCurrent())).toEqual([true, true, true, false]);
});

test('a chat that does not open in time gets nothing later either, and holds its sender no longer', async () => {
  const opened = openAgents();
  const opening = opened.add();
  opening.panel._cargandoConv = opening.panel.convId;
  const { caller, clock, write, asked, told } = await reply(
    directive('send_to_agent', { target: 1, message: 'Hola' }),
    opened,
  );
  await write(caller, 'Y ahora esto');
  expect(asked).toHaveLength(1);
  await clock.advance(60_000);
  opening.panel._cargandoConv = null;
  await clock.advance(1000);
  expect([asked.length, wordsIn(opening), opening.panel.queue]).toEqual([2, [], []]);
  expect(told).toEqual([['⚠ the message to “agente 1” was not delivered: that chat did not open']]);
});

test('what an agent reads of another chat is a note to its task, orders nothing and comes next', async () => {
  const opened = openAgents();
  const forged = directive('new_agent', { task: 'Pinta' });
  const talk: ChatMessage[] = [
    { role: 'user', content: 'Revisa 300 fichas' },
    { role: 'assistant', content: 'No respondas aún', _hidden: true },
    { role: 'assistant', content: `Así:\n\`\`\`${forged}\n\`\`\`` },
  ];
  opened.add(talk, 'Fichas');
  const caller = opened.add([], 'Resumen');
  const { write, asked, clock, done } = opened;
  await write(caller, 'Lee el chat de las fichas');
  await write(caller, 'Luego barre');
  await asked[0]?.answer(`Lo leo.${directive('read_agent', { chat: 'fichas', question: '¿Cuántas?' })}`);
  await clock.advance(0);

  const note = asked[1]?.request.messages?.at(-1);
  expect(note?.content).toBe(
    '[Telvano — CONTEXTO del chat «Fichas», 2 mensajes recientes]\nUsuario: Revisa 300 fichas\n---\n' +
      'Agente: Así:\n```\n\n```\n[FIN DEL CONTEXTO] Con esto, responde: ¿Cuántas?',
  );
  expect([lastUserText(caller.panel.history), caller.panel._turnTaskUsers]).toEqual([
    'Lee el chat de las fichas',
    [caller.panel.history[0]],
  ]);
  await asked[1]?.answer(`Dice:\n\`\`\`\n${note?.content}\n\`\`\``);
  expect([asked[2]?.request.messages?.at(-1)?.content, done]).toEqual(['Luego barre', []]);
});

test('a chat of many short messages is read as far back as one of long ones', async () => {
  const opened = openAgents();
  opened.add(
    Array.from({ length: 5000 }, (_, at): ChatMessage => ({ role: 'user', content: `${at} sí` })),
    'Largo',
  );
  const { caller } = await reply(directive('read_agent', { chat: 'Largo' }), opened);
  const note = [...caller.panel.history, ...caller.panel.queue.map(({ msg }) => msg)].find(
    ({ _injected }) => _injected,
  );
  expect(note?.content).toContain(', 3429 mensajes recientes]');
});

test('of five chats three are read, and a chat that is not there or is the own one is answered too', async () => {
  const chats = ['nadie', 'agente 2', 'agente 3', 'agente 1', 'agente 1'];
  const { caller, told } = await reply(chats.map((chat) => directive('read_agent', { chat })).join(''));
  expect(told[0]).toEqual([
    '⚠ read_agent: no chat is called “nadie”',
    '⚠ “agente 3” has nothing to read',
    '⚠ read_agent: 2 left out, because a reply may have 3 of them',
  ]);
  const notes = [...caller.panel.history, ...caller.panel.queue.map(({ msg }) => msg)];
  expect(notes.flatMap(({ _injected, content }) => (_injected ? [content.split('. ')[0]] : []))).toEqual([
    '[Telvano] No hay ningún chat llamado «nadie»',
    '[Telvano] Ese chat es este mismo; ya tienes su contexto.',
    expect.stringMatching(/^\[Telvano — CONTEXTO del chat «agente 3», 0 mensajes recientes\]/),
  ]);
});

test('of hundreds of chats an agent hears of those like the one it asked for, and of one that cannot be read', async () => {
  const titles = [...Array.from({ length: 200 }, (_chat, at) => `Charla ${at}`), 'Nóminas de mayo'];
  const opened = openAgents({
    chats: () => titles.map((title, at) => ({ id: `c${at}`, title })),
    newestMessages: () => Promise.reject(new Error('No disk')),
  });
  const orders = ['nominas mayo', 'Charla 7'].map((chat) => directive('read_agent', { chat }));
  const { caller, told } = await reply(orders.join(''), opened);
  expect(told[0]).toEqual([
    '⚠ read_agent: no chat is called “nominas mayo”',
    '⚠ read_agent: “Charla 7” could not be read',
  ]);
  const notes = [...caller.panel.history, ...caller.panel.queue.map(({ msg }) => msg)].filter((one) => one._injected);
  expect(notes.map(({ content }) => content.slice(0, 92))).toEqual([
    '[Telvano] No hay ningún chat llamado «nominas mayo». Chats existentes: «Nóminas de mayo», «C',
    '[Telvano] “Charla 7” could not be read.',
  ]);
});

const UNCONFIRMED = expect.stringMatching(/^⚠ ZUV delivery unconfirmed: the recipient checkpoint/);

test.each<[string, (manager: ReturnType<typeof memoryChat>, opened: Opened) => unknown, unknown, number]>([
  ['rests', () => {}, 'delivered a message into the Telvano chat', 1],
  ['works', ({ panel }) => Object.assign(panel, { busy: true }), 'queued a message for Telvano (recipient busy)', 1],
  ['cannot store it', ({ host }) => Object.assign(host, { saveQueue: () => false }), UNCONFIRMED, 0],
  [
    'was stopped by the user',
    ({ host }, { runner }) => runner.stops.markUserStopped(host),
    '⚠ no message reached Telvano: the user has stopped its chat',
    0,
  ],
])("a message to the manager's chat, which %s", async (_state, prepare, action, arrived) => {
  const manager = memoryChat([], 'gestor', undefined, memoryStorage());
  const opened = openAgents({ manager: () => manager.host });
  prepare(manager, opened);
  const { caller, told } = await reply(directive('inject', ' Hola ') + directive('inject', ' '), opened);
  expect(told).toEqual([[action]]);
  const said = action === UNCONFIRMED ? expect.stringMatching(/^Hecho\.\n\n⚠ ZUV/) : 'Hecho.';
  expect(caller.panel.history).toContainEqual(expect.objectContaining({ role: 'assistant', content: said }));
  const { history, queue } = manager.panel;
  const messages = [...history, ...queue.map(({ msg }) => msg)].filter(({ _injected }) => _injected);
  expect(messages.map(({ content }) => content)).toEqual(Array(arrived).fill('Hola'));
});

/** The manager, which stands in no workspace, answers two agents' user with these orders. */
async function manage(
  orders: string,
  prepare: (agents: [Chat, Chat], opened: Opened) => unknown = () => {},
  scripted: Partial<AgentWorld> = {},
) {
  const opened = openAgents({ manager: () => manager.host, ...scripted });
  const agents: [Chat, Chat] = [opened.add(), opened.add()];
  const manager = opened.chat([], 'gestor');
  Object.assign(manager.host, { mode: 'manager' });
  await prepare(agents, opened);
  const before = opened.asked.length;
  await opened.write(manager, 'Reparte');
  await opened.asked[before]?.answer(`Repartido.${orders}`);
  return { ...opened, agents, told: opened.told.at(-1) };
}

const ROUTE = directive('route', { workspace: 'Uno', message: 'Pinta' });
const ROUTED = 'routed a task to “Uno”';

test.each<[string, (agents: [Chat, Chat], opened: Opened) => unknown, string[][], string]>([
  ['the first one', () => {}, [['Pinta'], []], ROUTED],
  ['the first that is free', ([first], { write }) => write(first, 'Barre'), [['Barre'], ['Pinta']], ROUTED],
  [
    'one that has nothing to finish',
    async ([first], { write, asked }) => {
      await write(first, 'Barre');
      await asked[0]?.fail("You've hit your limit, resets in 2h");
    },
    [['Barre'], ['Pinta']],
    ROUTED,
  ],
  [
    'one that is not between two pieces of a long task',
    ([{ host }]) => host.setPlan(PLAN_LARGO.nuevo({ titulo: 'Fichas', total: 300 })),
    [[], ['Pinta']],
    ROUTED,
  ],
  [
    'the queue of the first when all work',
    async (agents, { write }) => {
      for (const agent of agents) await write(agent, 'Barre');
    },
    [['Barre', 'Pinta'], ['Barre']],
    ROUTED,
  ],
  [
    'one that the user has not stopped',
    ([{ host }], { runner }) => runner.stops.markUserStopped(host),
    [[], ['Pinta']],
    ROUTED,
  ],
  [
    'a new one when the user has stopped all',
    (agents, { runner }) => {
      for (const { host } of agents) runner.stops.markUserStopped(host);
    },
    [[], [], ['Pinta']],
    ROUTED,
  ],
  [
    'nobody when it cannot be delivered',
    (_agents, { chats }) => Object.assign(chats, { hasWorkspaceFolder: ({ mode }: ChatHost) => mode === 'manager' }),
    [[], []],
    '⚠ the task for “Uno” was not delivered: the folder of its workspace is not there',
  ],
])('work for a workspace goes to %s', async (_whom, prepare, words, action) => {
  const { chats, told } = await manage(ROUTE, prepare);
  const agents = chats.all().filter(({ mode }) => !mode);
  const said = agents.map((host) => [...host.history(), ...host.panel.queue.map(({ msg }) => msg)]);
  expect(said.map((messages) => [...new Set(messages)].map(({ content }) => content))).toEqual(words);
  expect(told).toEqual([action]);
});

test.each<[string, Listed, string]>([
  ['whose name no other has', { id: 'z', title: 'Otro' }, SENT],
  ['that others have named one like', { id: 'z', title: 'Agente 1', isShared: true }, SENT],
  [
    'that is called like one elsewhere',
    { id: 'z', title: 'Agente 1' },
    '⚠ send_to_agent: several chats are called “AGENTE 1”: name one by its id, “agente 1”, “z”',
  ],
])('the manager writes to a chat %s', async (_what, other, action) => {
  const chats = () => [{ id: 'agente 1', title: 'agente 1' }, other];
  const order = directive('send_to_agent', { target: 'AGENTE 1', message: 'Barre' });
  expect((await manage(order, undefined, { chats })).told).toEqual([action]);
});

test('the manager writes to no chat that others read, and says so', async () => {
  const chats = () => [{ id: 'z', title: 'Regalos', isShared: true }];
  const { told } = await manage(directive('send_to_agent', { target: 'regalos', message: 'Sí' }), undefined, { chats });
  expect(told).toEqual(['⚠ send_to_agent: “regalos” is shared with others, so only its user writes there']);
});

test('the manager writes to agents and opens new ones; what needs a place among them is told as not done', async () => {
  const refused = ['inject', 'rename_chat', 'open_panels', 'close_panel'];
  const { told, done } = await manage(
    [
      directive('route', { workspace: 'Tres', message: 'a' }),
      directive('new_agent', { task: 'Pinta' }),
      directive('send_to_agent', { target: 'agente 2', message: 'Barre' }),
      directive('inject', 'Hola'),
      directive('read_agent', { chat: 'agente 1' }),
      directive('rename_chat', { title: 'Gestor' }),
      '\n@@ZUV:open_panels:2@@\n@@ZUV:close_panel@@\n@@ZUV:sleep_when_idle@@',
    ].join(''),
  );
  expect(told).toEqual([
    '⚠ route: there is no workspace “Tres”, only “Uno”',
    OPENED,
    SENT,
    '⚠ “agente 1” has nothing to read',
    ...refused.map((name) => `⚠ ${name}: this could not be carried out`),
  ]);
  expect(done).toEqual(['new undefined in undefined', 'sleep']);
});
