// The manager's chat on the road of every chat. What it shares with an agent's is tested there.
import { expect, test } from 'vitest';
import { directive } from '../../../test/agent-world.ts';
import { openCards } from '../../../test/cards.ts';
import { memoryStorage, type Scripted } from '../../../test/runner.ts';
import { card } from '../../../test/tasks.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import { parseJson } from '../../base/json.ts';
import { readStored } from '../../base/storage.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { leaveInQueue, messageOf } from '../../outcome/directives/waiting.ts';
import { replaceOutsideCode } from '../../outcome/visible.ts';
import type { FailedTurn } from '../records.ts';

const NOTHING = { text: '', attachments: [] };

/** Page storage that takes nothing more once `isFull`. */
function smallStorage() {
  const room = { isFull: false };
  const { setItem, ...storage } = memoryStorage();
  const storing = (key: string, value: string) => {
    if (room.isFull) throw new Error('Full');
    setItem(key, value);
  };
  return { room, storage: { ...storage, setItem: storing } };
}

/** A manager's chat with cards that nobody else works on, and the real judgement of replies. */
function openManager(cardIds: string[] = [], runner: Scripted = {}) {
  const cards = cardIds.map((id) => card(id, { agentConvId: '' }));
  const opened = openCards([...cards, card('other', { agentConvId: 'a1' })], {
    agents: { a1: [] },
    runner: { outcome: {}, ...runner },
  });
  const { manager, runner: parts, storage, clock, asked } = opened;
  for (const part of [parts.failures, parts.limits, parts.watches]) part.start();
  const stored = (key: string) => (parseJson(readStored(storage, key)) ?? []) as ChatMessage[];
  return {
    ...opened,
    cards,
    stored,
    say: (text: string) => opened.write(manager, text),
    async play(id: string) {
      await parts.queue.sendInjectedMessage(manager.host, `Haz ${id}`, { kbCard: id });
      await clock.advance(0);
    },
    async reply(...texts: string[]) {
      for (const text of texts) await asked.at(-1)?.answer(text);
      await clock.advance(1000);
    },
    /** What the user reads on its side. */
    said: () => stored('zuvHistory').flatMap(({ content, _hidden }) => (_hidden ? [] : content)),
  };
}

test('a message is stored, its turn has begun and the composer is empty before anybody waits', () => {
  const { manager, runner, storage } = openManager();
  Object.assign(manager.composer, { text: 'Reparte' });
  void runner.queue.sendMessage(manager.host);
  expect(readStored(storage, 'zuvHistory')).toContain('Reparte');
  expect([manager.panel.busy, typeof manager.panel.reqId, manager.composer]).toEqual([true, 'string', NOTHING]);
});

test.each([
  ['at rest', []],
  ['at work', ['Antes']],
])('a message that a full storage refuses stays in the composer of a chat %s', async (_state, before) => {
  const { room, storage } = smallStorage();
  const { say, manager, toasts, asked, said, stored } = openManager([], { storage });
  for (const text of before) await say(text);
  room.isFull = true;
  expect(await say('Reparte')).toEqual({ sent: false, reason: 'not_stored' });
  expect([manager.composer.text, toasts]).toEqual([
    'Reparte',
    ['No se pudo guardar el mensaje. Tu borrador sigue aquí.'],
  ]);
  expect([asked.length, said(), stored('zuvQueue'), manager.panel.queue]).toEqual([before.length, before, [], []]);

  room.isFull = false;
  await say('Reparte');
  await asked[0]?.answer('Hecho');
  expect(asked.at(-1)?.request.messages?.some(({ content }) => content === 'Reparte')).toBe(true);
});

test('a chat that the user has stopped stays so when their next message is refused', async () => {
  const { room, storage } = smallStorage();
  const { say, manager, runner, asked } = openManager([], { storage });
  await say('Borra');
  runner.stops.markUserStopped(manager.host);
  await asked[0]?.answer('', { aborted: true });
  room.isFull = true;
  await say('No borres');
  expect(runner.stops.isUserStopped(manager.host)).toBe(true);
});

test('each card and each message has a turn of its own, and a card that was played again has one', async () => {
  const { play, say, reply, asked, cards, manager } = openManager(['k1', 'k2']);
  await play('k1');
  await play('k2');
  await say('Después');
  Object.assign(cards[1] ?? {}, { executionId: 'e2', runReqId: null });
  await play('k2');
  expect(cards.map(({ runReqId }) => runReqId)).toEqual([manager.panel.reqId, null]);
  await reply('Hecho. @@ZUV:kanban_done:[k1]@@', 'Claro.', 'Hecho. @@ZUV:kanban_done:[k2]@@');
  const asks = asked.map(({ request }) => request.messages?.findLast(({ role }) => role === 'user')?.content);
  expect(asks).toEqual(['Haz k1', 'Después', 'Haz k2']);
  expect(asked.map(({ request }) => [request.convId, request.mode, request.cwd, request.modelPinned])).toEqual(
    Array(3).fill(['__zuv_manager__', 'manager', undefined, false]),
  );
});

test('a card is counted to its end, and done once with all that its turns have delivered', async () => {
  const { play, reply, asked, cards, said, stored } = openManager(['k1']);
  Object.assign(cards[0] ?? {}, { title: 'Revisa 300 fichas' });
  await play('k1');
  const report = (count: number) => `Parte ${count} @@ZUV:progreso:[k1]:${count}/300@@`;
  await reply(`${report(100)} @@ZUV:kanban_done:[k1]@@`, report(200), `${report(300)} @@ZUV:kanban_done:[k1]@@`);
  expect([asked.length, cards[0]?.column, cards[0]?.runState]).toEqual([3, 'done', 'done']);
  expect(cards[0]?.doneAnswer?.text).toMatch(/Parte 100.*Parte 200.*Parte 300/s);
  expect(said().at(-1)).toMatch(/Parte 100.*Parte 300/s);
  expect(stored('zuvHistory').at(-1)).toMatchObject({ appRk: expect.stringMatching(/^zuv\|/) });
});

const KILLED = { externalKill: true, safeToReplay: false, actions: ['Editing a.ts'] };
const RESEND = /Reenvía|reenvía tu mensaje/g;

test.each<
  [what: string, error: string, more: Partial<FailedTurn>, note: RegExp | undefined, again: number, kept: boolean]
>([
  [
    'work that may have been done',
    'permission denied',
    { safeToReplay: false },
    /duplicarlas\. Reenvía para c/,
    0,
    true,
  ],
  [
    'a lost sign-in',
    'La sesión caducó',
    { sesionSuscripcion: true },
    /caducó Reenvía tu mensaje para seguir\.$/,
    0,
    true,
  ],
  ['a refused key', 'Invalid API key', {}, /^⚠ Invalid API key/, 0, false],
  ['a model that nobody may use', 'model_not_found', {}, /elige otro o revisa tus suscripciones\.$/, 0, false],
  ['a kill', 'Cortado', KILLED, undefined, 8000, false],
  ['a provider that fails', 'API Error: 503', { safeToReplay: true }, undefined, 8000, false],
  ['an account without quota', 'usage limit reached', { cuentaSaturada: true }, undefined, 1, false],
  ['a limit', "You've hit your limit, resets in 2h 5m", {}, undefined, 2 * HOUR + 6 * MINUTE, false],
])('after %s', async (_what, error, more, note, again, isKept) => {
  const { play, asked, clock, cards, said } = openManager(['k1']);
  await play('k1');
  await asked[0]?.fail(error, more);
  expect(Boolean(cards[0]?.noAutoRecover)).toBe(isKept);
  if (note) {
    expect(said().at(-1)).toMatch(note);
    expect(said().at(-1)?.match(RESEND) ?? []).toHaveLength(isKept ? 1 : 0);
  }
  await clock.advance(again || HOUR);
  expect(asked).toHaveLength(again ? 2 : 1);
});

test('an empty reply is sent back twice, and then the user reads in its words what to do', async () => {
  const { say, reply, asked, said } = openManager();
  await say('Reparte');
  await reply('✓', '✓', '✓');
  expect([asked.length, said().at(-1)]).toEqual([
    3,
    '⚠ Terminé sin escribir respuesta — la tarea NO está confirmada. Reenvíamela y la respondo de verdad.',
  ]);
});

test('a card whose answer page storage refuses is not done, and its chat waits for the user', async () => {
  const { room, storage } = smallStorage();
  const { play, reply, cards, asked, clock, runner, manager, stored } = openManager(['k1'], { storage });
  await play('k1');
  room.isFull = true;
  await reply('Hecho. @@ZUV:kanban_done:[k1]@@');
  await clock.advance(HOUR);
  expect([cards[0]?.column, runner.stops.isUserStopped(manager.host), asked.length]).toEqual(['progress', true, 1]);
  expect(stored('zuvHistory').map(({ content, _taskPending }) => [content, _taskPending])).toEqual([['Haz k1', true]]);
});

/** Notes what it did in `done`. */
const adding = (done: unknown[], look: () => unknown): Scripted['directives'] => [
  {
    names: ['kanban_add'],
    run(text) {
      done.push(look());
      return replaceOutsideCode(text, /@@ZUV:kanban_add:\S+@@/g, '');
    },
  },
];

test('no directive acts before page storage has it, and none after storage refused it', async () => {
  const { room, storage } = smallStorage();
  const done: boolean[] = [];
  const isStored = () => (readStored(storage, 'zuvHistory') ?? '').includes('_directiveIntent');
  const { say, reply, runner, manager } = openManager([], { storage, directives: adding(done, isStored) });
  await say('Apunta esto');
  await reply(`Apuntado.${directive('kanban_add', { title: 'Secreto' })}`);
  await say('Y esto');
  room.isFull = true;
  await reply(`Apuntado.${directive('kanban_add', { title: 'Otro' })}`);
  expect([done, runner.stops.isUserStopped(manager.host)]).toEqual([[true], true]);
  expect(readStored(storage, 'zuvHistory')).not.toContain(
    Buffer.from('{"title":"Secreto"').toString('base64').slice(0, 20),
  );
});

test('a question holds its card until the user has answered, and the next card goes on', async () => {
  const { play, say, reply, asked, cards } = openManager(['k1', 'k2']);
  await play('k1');
  await play('k2');
  await reply('Hay dos. @@ZUV:await_user:[k1]:¿Cuál de las dos?@@');
  expect(cards.map(({ column }) => column)).toEqual(['review', 'progress']);
  expect(cards[0]?.revisarMotivo).toBe('responde en su chat: ¿Cuál de las dos?');
  await reply('Pintado. @@ZUV:kanban_done:[k2]@@');
  expect([asked.length, ...cards.map(({ column }) => column)]).toEqual([2, 'review', 'done']);
  await say('La azul');
  expect(asked).toHaveLength(3);
});

test('a limit is told once in its chat for all agents, and a stop lasts until the user writes', async () => {
  const { say, write, agent, addAgent, asked, clock, said, runner, manager } = openManager();
  await say('Reparte');
  for (const chat of [agent('a1'), addAgent('a2')]) await write(chat, 'Pinta');
  for (const turn of [...asked]) await turn.fail("You've hit your limit, resets in 10 minutes");
  expect(said()).toEqual(['Reparte', expect.stringMatching(/hit your limit/)]);
  runner.stops.markUserStopped(manager.host);
  await clock.advance(HOUR);
  expect(asked.slice(3).map(({ request }) => request.convId)).toEqual(['a1', 'a2']);
  await say('Sigue');
  expect(asked.at(-1)?.request.convId).toBe('__zuv_manager__');
});

test('what waits stays where it is while page storage is full, and then begins by itself', async () => {
  const { room, storage } = smallStorage();
  const { manager, runner, stored, asked, clock } = openManager([], { storage });
  expect(leaveInQueue(manager.host, messageOf('q', 'Reparte', clock, 0))).toBe(true);
  room.isFull = true;
  const before = [stored('zuvHistory'), stored('zuvQueue')];
  await runner.queue.panelDrainOne(manager.host);
  expect([stored('zuvHistory'), stored('zuvQueue')]).toEqual(before);
  expect([manager.host.history(), asked]).toEqual([[], []]);
  room.isFull = false;
  await clock.advance(5000);
  expect([asked.length, stored('zuvQueue')]).toEqual([1, []]);
});

test('a lost turn leaves its card to the user with a true word, and the next card begins', async () => {
  const liveReqs = async () => [];
  const { play, clock, cards, said, asked } = openManager(['k1', 'k2'], { api: { liveReqs } as never });
  await play('k1');
  await play('k2');
  await clock.advance(5 * MINUTE);
  expect(cards.map(({ column, noAutoRecover }) => [column, Boolean(noAutoRecover)])).toEqual([
    ['review', true],
    ['progress', false],
  ]);
  expect(said()[1]).toMatch(/acciones reales: reenvía tu mensaje para continuar donde se quedó\.$/);
  expect(asked[1]?.request.messages?.at(-1)?.content).toBe('Haz k2');
});

test('a reply that the provider cut goes on in the next page, and does nothing twice', async () => {
  const done: unknown[] = [];
  const ports = { storage: memoryStorage(), directives: adding(done, () => 'added') };
  const first = openManager([], ports);
  await first.say('Apunta esto');
  await first.asked[0]?.answer(`Apunto.${directive('kanban_add', { title: 'A' })}\nConnection closed mid-response`);

  const next = openManager([], ports);
  next.manager.host.history().push(...next.stored('zuvHistory'));
  next.runner.resume.maybeResume(next.manager.host);
  await next.clock.advance(5000);
  await next.reply(`Apuntado.${directive('kanban_add', { title: 'A' })}`);
  expect([next.asked.length, done, next.said().at(-1)]).toEqual([1, ['added'], 'Apuntado.']);
  expect(readStored(ports.storage, 'zuvPendingContinue')).toBeNull();
});
