// The manager's real chat and its real turns, with phones, a relay and files that the test plays.
import { expect, test } from 'vitest';
import { directive } from '../../test/agent-world.ts';
import { manualClock } from '../../test/clock.ts';
import { openOwnChat } from '../../test/own-chat.ts';
import { memoryStorage } from '../../test/runner.ts';
import { systemClock } from '../base/clock.ts';
import { HOUR } from '../base/durations.ts';
import type { Api } from '../bridge/api.ts';
import { storedManagerChat } from '../manager/chat/host.ts';
import { createAgentDirectives } from '../outcome/directives/index.ts';
import type { AgentWorld } from '../outcome/directives/world.ts';
import type { OutboxEntry, TelegramIncoming, TelegramSendAnswer } from './channels.ts';
import { tgChunks } from './chunks.ts';
import { createPhones } from './phones.ts';
import { waits } from './waits.ts';

const CHAT = '42';
const WORKING = 'Procesando…';
const RECEIVED = 'Recibido — estoy terminando otra tarea y te respondo en cuanto acabe.';

/** The manager may read one chat, and knows no workspace. */
const orders = createAgentDirectives({
  clock: systemClock,
  hasPlace: () => false,
  chats: () => [{ id: 'x', title: 'Nóminas' }],
  newestMessages: async () => [{ role: 'assistant', content: 'Eva cobra 1200' }],
  agentsOf: () => ({ refusal: 'there is no workspace “web”' }),
} as unknown as AgentWorld);

/** What outlives a page. */
interface World {
  now: number;
  disk: ReturnType<typeof memoryStorage>;
  outbox: OutboxEntry[];
  /** What the relay still lists. */
  unconfirmed: Omit<TelegramIncoming, 'gen'>[];
  /** What the phones have got, by chat, out id and number of the piece: one that is sent twice arrives once. */
  arrived: Map<string, string>;
  pages: number;
  updates: number;
}

const newWorld = (): World => ({
  now: Date.UTC(2026, 0, 1),
  disk: memoryStorage(),
  outbox: [],
  unconfirmed: [],
  arrived: new Map(),
  pages: 0,
  updates: 100,
});

const pieceOf = (key: string) => JSON.parse(key) as [chat: string, outId: string, index: number];

/** What a phone shows. */
const shown = ({ arrived }: World, chat = CHAT) =>
  [...arrived].flatMap(([key, text]) => (pieceOf(key)[0] === chat ? text : []));

/** What a phone shows, without the signs of life. */
const answers = (world: World, chat = CHAT) =>
  shown(world, chat).filter((text) => text !== WORKING && text !== RECEIVED);

/** `effects`: after so many on page storage, files and relay, the page is dead. */
async function openPage(world: World, effects = Number.POSITIVE_INFINITY) {
  const gen = ++world.pages;
  const clock = manualClock(world.now);
  const toasts: string[] = [];
  /** How the files and the relay behave. The relay takes so many pieces, and then answers the fault; one text it never takes. */
  const state = { isReadable: true, isWritable: true, takes: Number.POSITIVE_INFINITY, fault: {}, never: '' };
  const heard: { incoming?: (message: TelegramIncoming) => void; changed?: () => void } = {};

  const opened = openOwnChat({
    disk: world.disk,
    stored: storedManagerChat,
    clock,
    runner: { outcome: {}, directives: orders.agents, turnOver: (host) => phones.turnOver(host) },
  });
  const { runner, chat, asked, life, history } = opened;
  life.changes = effects;
  const act = <Result>(effect: () => Result) => (life.changes-- > 0 ? effect() : undefined);

  async function tgSend(chatId: string, text: string, fromChunk: number, outId: string): Promise<TelegramSendAnswer> {
    const chunks = tgChunks(text);
    for (let sent = fromChunk; sent < chunks.length; sent++) {
      if (text === state.never || state.takes-- <= 0)
        return { ok: false, error: 'http_0', failed: 1, ...state.fault, sent };
      act(() => world.arrived.set(JSON.stringify([chatId, outId, sent]), chunks[sent] ?? ''));
    }
    return { ok: true, sent: chunks.length, failed: 0 };
  }

  const api: Partial<Api> = {
    shareService: async () => ({ name: 'relé', missing: '', email: '', home: '' }),
    tgReady: () => true,
    tgSend,
    tgResolve: async () => ({ ok: true }),
    tgAck(updateId) {
      act(() => {
        world.unconfirmed = world.unconfirmed.filter((update) => update.updateId !== updateId);
      });
      return true;
    },
    tgOutLoad: () => (state.isReadable ? structuredClone(world.outbox) : { ok: false, error: 'x' }),
    tgOutSave(outbox) {
      const save = () => Boolean(Object.assign(world, { outbox: structuredClone(outbox) }));
      return state.isWritable && act(save) === true;
    },
    tgOutQuarantine: () => true,
    tgOutUnquarantine: () => true,
    onTgIncoming: (run) => void Object.assign(heard, { incoming: run }),
    onTgInvalidated() {},
    onTgChanged: (run) => void Object.assign(heard, { changed: run }),
  };

  opened.chats.manager = () => chat.host;
  const phones = createPhones({
    api: api as Api,
    clock,
    manager: () => chat.host,
    queue: () => runner.queue,
    toast: (text) => void toasts.push(text),
    showUncertain() {},
  });
  for (const part of [runner.failures, runner.limits, runner.watches]) part.start();
  phones.start();

  /** Brings whatever is not confirmed, as each poll does. */
  async function poll(): Promise<void> {
    for (const update of [...world.unconfirmed]) heard.incoming?.({ ...update, gen });
    await clock.advance(0);
  }

  async function pass(ms: number): Promise<void> {
    await clock.advance(ms);
    world.now = clock.now();
  }

  await opened.resume();
  phones.tgReady();
  await poll();
  return {
    ...{ chat, asked, history, toasts, state, phones, pass },
    /** The relay answers again, or the bridge was switched on. */
    change: () => heard.changed?.(),
    /** Writes at the computer. */
    write: opened.say,
    /** Another agent or a card brings a task. */
    async deliver(text: string) {
      await runner.queue.sendInjectedMessage(chat.host, text);
    },
    /** What the agent is told right before the user's last word. */
    told: () => asked.at(-1)?.request.messages?.at(-2)?.content,
    async say(text: string, chatId = CHAT) {
      world.unconfirmed.push({ updateId: ++world.updates, chatId, text });
      await poll();
    },
    async reply(text: string, more?: object) {
      await asked.at(-1)?.answer(text, more);
      await pass(0);
    },
    /** From now on the page lives for so many effects. */
    dieIn: (left: number) => void Object.assign(life, { changes: left }),
    /** Whether the application may push the chat on, as it does with cards that are left there. */
    mayPush: () => runner.stops.autoTurnAllowed(chat.host, { counts: false }),
    /** ▶ on a card of this chat. */
    play: () => runner.stops.clearUserStoppedDurably(chat.host),
    async stop() {
      runner.stops.markUserStopped(chat.host);
      if (chat.panel.busy) await asked.at(-1)?.answer('', { aborted: true, abortReason: 'lo detuviste tú' });
    },
  };
}

type Page = Awaited<ReturnType<typeof openPage>>;

const LIMIT = "You've hit your usage limit · resets in 2h";
const READS = `Lo miro.${directive('read_agent', { chat: 'Nóminas' })}`;

test.each<[string, (page: Page) => unknown, (string | RegExp)[]]>([
  [
    'at rest',
    async ({ say, reply }) => {
      await say('Hola');
      await reply('Buenas');
    },
    [WORKING, 'Buenas'],
  ],
  [
    'at work',
    async ({ write, say, reply }) => {
      await write('Antes');
      await say('Hola');
      await reply('Para el ordenador');
      await reply('Para el móvil');
    },
    [RECEIVED, 'Para el móvil'],
  ],
  [
    'stopped',
    async ({ write, stop, say, reply }) => {
      await write('Antes');
      await stop();
      await say('Hola');
      await reply('Buenas');
    },
    [WORKING, 'Buenas'],
  ],
  [
    'stopped before the answer',
    async ({ say, stop }) => {
      await say('Hola');
      await stop();
    },
    [WORKING, /Interrumpido.*lo detuviste tú/],
  ],
  [
    'resting behind a task that was left half done',
    async ({ say, asked, pass, reply }) => {
      await say('Copia la carpeta');
      await say('Borra la carpeta');
      await asked[0]?.fail('Sin permiso', { safeToReplay: false, actions: ['cp'], lasting: true });
      await pass(3 * waits.nextReplies);
      await say('continúa');
      await reply('Copiada');
      await reply('Borrada');
    },
    [WORKING, RECEIVED, /^⚠/, /^⏸ En espera.*o pulsa en el ordenador «/, WORKING, 'Copiada', 'Borrada'],
  ],
  [
    'stopped with the message still in its queue',
    async ({ write, stop, say, pass, reply }) => {
      await write('Antes');
      await say('Hola');
      await stop();
      await pass(3 * waits.nextReplies);
      await say('Sigue');
      await reply('Sigo');
      await reply('Buenas');
    },
    [RECEIVED, /⏸ .*tu mensaje espera/, WORKING, 'Sigo', 'Buenas'],
  ],
  [
    'stopped while it waits for its next try',
    async ({ say, asked, stop, pass }) => {
      await say('Hola');
      await asked[0]?.fail('Overloaded', { authRequired: true });
      await stop();
      await pass(3 * waits.nextReplies);
    },
    [WORKING, /Interrumpido.*lo detuviste tú/],
  ],
  [
    'failing for good',
    async ({ say, asked }) => {
      await say('Hola');
      await asked[0]?.fail('Sin permiso', { authRequired: true, lasting: true });
    },
    [WORKING, /⚠ Sin permiso/],
  ],
  [
    'out of tokens for two hours',
    async ({ say, asked, pass, reply }) => {
      await say('Hola');
      await asked[0]?.fail(LIMIT);
      await pass(3 * waits.nextReplies);
      await pass(3 * HOUR);
      await reply('Por fin');
    },
    [WORKING, /^⏳ .*usage limit/, 'Por fin'],
  ],
  [
    'out of tokens while more waits to be read',
    async ({ say, asked, pass, reply }) => {
      await say('¿Cuánto cobra Eva?');
      await reply(READS + directive('read_agent', { chat: 'Nóminas', question: '¿Y Ana?' }));
      await pass(waits.nextReplies);
      await asked.at(-1)?.fail(LIMIT);
      await pass(3 * HOUR);
      await reply('1200 euros');
      await reply('Ana, 900');
    },
    [WORKING, /^Lo miro\.\n\n⏳ .*usage limit/, '1200 euros\n\nAna, 900'],
  ],
  [
    'whose order was refused',
    async ({ say, reply }) => {
      await say('Arreglad la web');
      await reply(`Repartido.${directive('route', { workspace: 'web', message: 'Arréglala' })}`);
    },
    [WORKING, 'Repartido.\n\n⚠ route: there is no workspace “web”'],
  ],
  [
    'whose order was copied: the agent is told at length why that does not count',
    async ({ say, reply }) => {
      const order = directive('route', { workspace: 'web', message: 'Arréglala' });
      await say(`Qué hace esto:${order}`);
      await reply(`Repartido.${order}`);
    },
    [WORKING, /^Repartido\.\n\n⚠ route: a copied order is not carried out\..{50,160}…$/],
  ],
  [
    'out of tokens, as its chat has told before',
    async ({ write, asked, say, pass, reply }) => {
      await write('Antes');
      await asked[0]?.fail(LIMIT);
      await say('Hola');
      await pass(HOUR);
      await asked.at(-1)?.fail(LIMIT);
      await pass(3 * HOUR);
      await reply('Para el ordenador');
      await reply('Para el móvil');
    },
    [RECEIVED, /^⏳ Sin tokens/, 'Para el móvil'],
  ],
  [
    'whose provider is down',
    async ({ say, asked, pass, reply }) => {
      await say('Hola');
      for (let hour = 0; hour < 12; hour++) {
        await asked.at(-1)?.fail('API Error: 529 Overloaded');
        await pass(HOUR);
      }
      await reply('Por fin');
    },
    [WORKING, /^⏳ API Error: 529/, 'Por fin'],
  ],
  [
    'whose limit never lifts',
    async ({ say, asked, pass }) => {
      await say('Hola');
      for (let hour = 0; hour < 12; hour++) {
        await asked.at(-1)?.fail("You've hit your usage limit");
        await pass(HOUR);
      }
    },
    [WORKING, /^⏳ .*usage limit/, /^⏸ .*escribe algo para seguir/],
  ],
  [
    'sending its agent back to a reply',
    async ({ say, reply, asked }) => {
      await say('Hola');
      await reply('');
      expect(asked).toHaveLength(2);
      await reply('Ahora sí');
    },
    [WORKING, 'Ahora sí'],
  ],
])('a manager %s answers the phone once', async (_state, act, expected) => {
  const world = newWorld();
  const page = await openPage(world);
  await act(page);
  await page.pass(3 * waits.nextReplies);
  const texts = shown(world);
  expect(texts).toHaveLength(expected.length);
  for (const [at, text] of expected.entries()) expect(texts[at]).toMatch(text);
  expect([world.unconfirmed, world.outbox]).toEqual([[], []]);
});

test('a question of the agent reaches the phone, and so does what the answer brings', async () => {
  const world = newWorld();
  const { say, reply } = await openPage(world);
  await say('Pinta la puerta');
  await reply('@@ZUV:await_user:¿De qué color?@@');
  await say('Verde');
  await reply('Pintada');
  expect(answers(world)).toEqual([expect.stringContaining('¿De qué color?'), 'Pintada']);
});

test.each([false, true])(
  'what the manager has to read first holds up no answer; restarted in between: %s',
  async (isCut) => {
    const world = newWorld();
    const page = await openPage(world);
    await page.say('¿Cuánto cobra Eva?');
    if (isCut) {
      // The note is stored, and its page ends before the next turn.
      await page.asked.at(-1)?.answer(READS);
    } else await page.reply(READS);
    const next = isCut ? await openPage(world) : page;
    await next.pass(3 * waits.nextReplies);
    await next.reply('1200 euros');
    await next.pass(3 * waits.nextReplies);
    expect(answers(world).join('\n\n')).toBe('Lo miro.\n\n1200 euros');
  },
);

test('one turn that answers two messages is told once to each phone', async () => {
  const world = newWorld();
  const { say, stop, asked, reply } = await openPage(world);
  await say('Uno');
  await asked[0]?.fail('Overloaded', { authRequired: true });
  await stop();
  await say('Dos');
  await say('Tres', '43');
  await reply('Para los dos');
  await reply('Para el tercero');
  expect([answers(world), answers(world, '43')]).toEqual([
    [expect.stringMatching(/^Para los dos/)],
    [expect.stringMatching(/^Para el tercero/)],
  ]);
});

test('what older versions have answered is told nobody', async () => {
  const world = newWorld();
  const history = [
    { role: 'user', content: 'Hola', ts: 1, _tg: CHAT, _tgUpdateId: 1, _tgGen: 1 },
    { role: 'assistant', content: 'Buenas', ts: 2 },
  ];
  world.disk.setItem('zuvHistory', JSON.stringify(history));
  const { say, pass } = await openPage(world);
  world.unconfirmed.push({ updateId: 1, chatId: CHAT, text: 'Hola' });
  await pass(2 * waits.nextReplies);
  await say('Otra vez');
  expect([shown(world), world.unconfirmed]).toEqual([[WORKING], []]);
});

test('a long chat that has given its oldest part away tells nothing anew', async () => {
  const world = newWorld();
  const first = await openPage(world);
  for (const text of ['uno', 'dos']) {
    await first.say(text);
    await first.reply(`Al ${text}`);
  }
  await first.say('tres');
  const [, , ...rest] = first.history;
  const notice = { role: 'assistant', content: 'Lo anterior está en el historial', _aviso: true };
  world.disk.setItem('zuvHistory', JSON.stringify([notice, ...rest]));
  const next = await openPage(world);
  await next.pass(waits.nextReplies);
  await next.reply('Al tres');
  expect(answers(world)).toEqual(['Al uno', 'Al dos', 'Al tres']);
});

test('a page that dies at any step costs no message, and no answer arrives twice', async () => {
  for (let effects = 0; effects < 40; effects++) {
    const world = newWorld();
    const first = await openPage(world, effects);
    await first.say('Hola');
    await first.reply('Buenas');
    const next = await openPage(world);
    await next.pass(2 * waits.nextReplies);
    await next.reply('Buenas');
    await next.pass(2 * waits.nextReplies);
    const said = next.history.filter(({ _tg }) => _tg).map(({ content }) => content);
    expect([effects, said, answers(world), world.outbox]).toEqual([effects, ['Hola'], ['Buenas'], []]);
  }
});

test.each([
  ['the relay is silent', 'http_0', ['No se pudo enviar la respuesta a Telegram']],
  ['the bridge is off, or on elsewhere', 'off', []],
])('while %s the answers wait, and then arrive in their order', async (_state, error, told) => {
  const world = newWorld();
  const { say, reply, state, pass, change, toasts } = await openPage(world);
  Object.assign(state, { takes: 0, fault: { error } });
  for (const text of ['uno', 'dos', 'tres']) {
    await say(text);
    await reply(`Al ${text}`);
  }
  await pass(3 * waits.nextReplies);
  expect([answers(world), toasts]).toEqual([[], told]);
  state.takes = Number.POSITIVE_INFINITY;
  change();
  await pass(0);
  expect(answers(world)).toEqual(['Al uno', 'Al dos', 'Al tres']);
});

test('an answer that the relay never takes does not hold up the others for ever', async () => {
  const world = newWorld();
  const { say, reply, state, pass, toasts } = await openPage(world);
  Object.assign(state, { never: 'Al uno', fault: { error: 'http_403' } });
  for (const text of ['uno', 'dos', 'tres']) {
    await say(text);
    await reply(`Al ${text}`);
  }
  await pass(3 * waits.nextReplies);
  expect([answers(world), world.outbox.length, toasts]).toEqual([
    ['Al dos', 'Al tres'],
    1,
    ['No se pudo enviar la respuesta a Telegram'],
  ]);
});

test('a long answer goes on where it broke off, and one that may have arrived is left to the user', async () => {
  const world = newWorld();
  const { say, reply, state, pass, phones, toasts } = await openPage(world);
  const [first, second, third] = tgChunks(`${'a'.repeat(3800)}${'b'.repeat(3800)}${'c'.repeat(1400)}`);
  await say('Largo');
  state.takes = 2;
  await reply(`${first}${second}${third}`);
  expect(answers(world)).toEqual([first, second]);
  state.takes = 1;
  await pass(waits.nextReplies);
  expect(answers(world)).toEqual([first, second, third]);

  await say('Dudoso');
  Object.assign(state, { takes: 0, fault: { ambiguous: true } });
  await reply('Quizá');
  Object.assign(state, { takes: Number.POSITIVE_INFINITY });
  await say('Otro');
  await reply('Seguro');
  await pass(3 * waits.nextReplies);
  expect([answers(world).slice(3), phones.countUncertain()]).toEqual([['Seguro'], 1]);
  await phones.discardUncertain();
  expect([phones.countUncertain(), toasts.at(-1)]).toEqual([0, 'Envíos inciertos descartados; no se reenviarán']);
});

test.each([
  ['read', { isReadable: false }, 'La cola de Telegram no se pudo leer; se mantiene intacta'],
  ['written', { isWritable: false }, expect.stringContaining('No se pudo guardar la cola de Telegram')],
])('an answer waits in the chat while the outbox cannot be %s', async (_what, trouble, toast) => {
  const world = newWorld();
  const { say, reply, state, pass, toasts } = await openPage(world);
  await say('Hola');
  Object.assign(state, trouble);
  await reply('Buenas');
  await say('Más');
  await reply('Claro');
  await pass(3 * waits.nextReplies);
  expect([answers(world), toasts]).toEqual([[], [toast]]);
  Object.assign(state, { isReadable: true, isWritable: true });
  await pass(waits.nextReplies);
  expect(answers(world)).toEqual(['Buenas', 'Claro']);
});

test('a message that page storage refuses is confirmed once it has room again', async () => {
  const world = newWorld();
  const { say, reply, pass, toasts, asked } = await openPage(world);
  const { setItem } = world.disk;
  world.disk.setItem = () => {
    throw new Error('full');
  };
  await say('Hola');
  await pass(60_000);
  expect([asked.length, shown(world), world.unconfirmed.length]).toEqual([0, [], 1]);
  expect(toasts).toEqual(['Mensaje de Telegram recibido, pero no se pudo guardar en el historial']);
  world.disk.setItem = setItem;
  await pass(waits.storeAgainAtMost);
  await reply('Buenas');
  expect([shown(world), world.unconfirmed]).toEqual([[WORKING, 'Buenas'], []]);
});

test('an error that was only the end of the application is no answer', async () => {
  const world = newWorld();
  const first = await openPage(world);
  await first.say('Hola');
  await first.reply('', { aborted: true });
  const next = await openPage(world);
  await next.reply('Buenas');
  expect(answers(world)).toEqual([expect.stringContaining('Interrumpido'), 'Buenas']);
});

const DELETE = '@@ZUV:await_user:¿Borro la carpeta vieja?@@';
const openQuestions = ({ history }: Page) =>
  history.flatMap(({ _taskWaitingUser, _taskPending }) => (_taskPending && _taskWaitingUser?.reason) || []);

test.each<[what: string, ask: (page: Page, world: World) => unknown, told: string]>([
  [
    'that has read something else',
    async ({ say, reply }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
    },
    '¿La publico?',
  ],
  ['that has read nothing', async () => {}, 'It may show none of your replies'],
  [
    'that was told nothing since, because the relay is silent',
    async ({ say, reply, state }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      Object.assign(state, { takes: 0, fault: { error: 'http_0' } });
      await say('¿Y el correo?');
      await reply('Sin leer. ¿Lo borro?');
    },
    '¿La publico?',
  ],
  [
    'of which nobody knows what it shows',
    async ({ say, reply, state }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      Object.assign(state, { takes: 0, fault: { ambiguous: true } });
      await say('¿Y el correo?');
      await reply('Sin leer. ¿Lo borro?');
    },
    'It may show none of your replies',
  ],
  [
    'that got a reply so late that what it says may be older',
    async ({ say, reply, state, pass, phones }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      Object.assign(state, { takes: 0, fault: { error: 'http_0' } });
      await say('¿Y el correo?');
      await reply('Sin leer. ¿Lo borro?');
      await pass(HOUR);
      Object.assign(state, { takes: 9 });
      await phones.send();
    },
    'It may show none of your replies',
  ],
  [
    'that an earlier version has told something else since',
    async ({ say, reply, phones }, world) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      world.outbox = [{ id: 'o1', chat: CHAT, text: '¿Lo borro?', sent: 0, at: 0, bot: '' }];
      await phones.send();
    },
    'It may show none of your replies',
  ],
  [
    'to which another installation may have spoken since',
    async ({ say, reply, phones }) => {
      await say('¿Qué queda?');
      await reply('La web está lista. ¿La publico?');
      phones.wasOff();
    },
    'It may show none of your replies',
  ],
])('a phone %s answers no question of the computer', async (_what, ask, told) => {
  const world = newWorld();
  const page = await openPage(world);
  await ask(page, world);
  await page.write('Mira la carpeta vieja');
  await page.reply(`Sobra.\n${DELETE}`);
  await page.pass(1000);
  await page.say('Sí');
  expect(page.told()).toContain(told);
  expect(openQuestions(page)).toEqual(['¿Borro la carpeta vieja?']);
  await page.reply('Vale');
  await page.pass(1000);

  await page.write('Sí, bórrala');
  expect(openQuestions(page)).toEqual([]);
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Mira la carpeta vieja']);
});

test('each phone answers what it was asked, whatever was asked since', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.say('Pinta la puerta');
  await page.reply('@@ZUV:await_user:¿De qué color la puerta?@@');
  await page.pass(1000);
  await page.say('Pinta el techo', '43');
  await page.reply('@@ZUV:await_user:¿De qué color el techo?@@');
  expect(openQuestions(page)).toHaveLength(2);
  await page.pass(1000);
  const next = await openPage(world);
  const worksOn = () => next.chat.panel._turnTaskUsers?.map(({ content }) => content);
  await next.say('Verde');
  expect([worksOn(), openQuestions(next)]).toEqual([['Pinta la puerta'], ['¿De qué color el techo?']]);
  await next.reply('Pintada');
  await next.pass(1000);
  await next.say('Azul', '43');
  expect([worksOn(), openQuestions(next)]).toEqual([['Pinta el techo'], []]);
});

test('a task of the computer that a limit holds keeps its place before what a phone answers meanwhile', async () => {
  const page = await openPage(newWorld());
  await page.say('Pinta la puerta');
  await page.reply('@@ZUV:await_user:¿De qué color?@@');
  await page.pass(1000);
  await page.write('Mira la carpeta');
  await page.asked.at(-1)?.fail(LIMIT);
  await page.say('Verde');
  expect(page.chat.panel.busy).toBe(false);
  await page.pass(3 * HOUR);
  await page.reply('Mirada');
  expect([page.asked.length, page.asked.at(-1)?.request.messages?.at(-1)?.content]).toEqual([4, 'Verde']);
});

const STOPPED = '⏸ Lo que se detuvo en el ordenador sigue en espera: escribe «continúa» para retomarlo.';
const asks = ({ asked }: Page) => asked.map(({ request }) => request.messages?.at(-1)?.content);

test.each([
  ['the phone', false],
  ['the computer', false],
  ['the phone', true],
])(
  'after a stop a phone is answered alone, until %s says "continúa"; restarted in between: %s',
  async (from, isCut) => {
    const world = newWorld();
    let page = await openPage(world);
    const restart = async () => {
      if (isCut) page = await openPage(world);
    };
    await page.write('Copia la carpeta');
    await page.write('Borra la carpeta de pruebas');
    await page.deliver('Tarea de una tarjeta');
    await page.stop();
    await restart();
    await page.say('¿Qué tiempo hace?');
    await restart();
    await page.say('¿Y mañana?');
    await page.reply('Sol. ¿Algo más?');
    await page.reply('Lluvia');
    await restart();
    await page.pass(3 * waits.nextReplies);
    expect(answers(world)).toEqual([`Sol. ¿Algo más?\n\n${STOPPED}`, 'Lluvia']);
    expect(
      page.asked.filter(({ request }) => /carpeta|tarjeta/.test(request.messages?.at(-1)?.content ?? '')),
    ).toHaveLength(isCut ? 0 : 1);

    const before = page.asked.length;
    await (from === 'the phone' ? page.say('continúa') : page.write('continúa'));
    expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Copia la carpeta']);
    for (const text of ['Copiada', 'Borrada', 'Hecha']) await page.reply(text);
    expect(asks(page).slice(before)).toEqual(['continúa', 'Borra la carpeta de pruebas', 'Tarea de una tarjeta']);
  },
);

test.each([
  ['the phone', 'Adelante', 'Adelante'],
  ['the phone', 'sigue', 'sigue'],
  ['the phone', 'continúa', 'Copia la carpeta'],
  ['a phone that may not have got it', 'Adelante', 'Adelante'],
  ['the computer', 'Adelante', 'Adelante'],
  ['the computer', 'continúa', 'continúa'],
])('after a stop and an order from the phone that ends in a question, %s says "%s": "%s"', async (from, word, task) => {
  const page = await openPage(newWorld());
  await page.write('Copia la carpeta');
  await page.stop();
  await page.say('Prepara el informe');
  if (from.startsWith('a phone')) Object.assign(page.state, { takes: 0, fault: { ambiguous: true } });
  await page.reply('Tengo el borrador. ¿Lo envío a Eva?');
  await page.pass(1000);
  await (from === 'the computer' ? page.write(word) : page.say(word));
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual([task]);
});

test('"continúa" is for what waits once the phone was told so, whatever it was asked before', async () => {
  const page = await openPage(newWorld());
  await page.say('¿Qué queda?');
  await page.reply('La web está lista. ¿La publico?');
  await page.write('Copia la carpeta');
  await page.say('Lee el correo');
  await page.stop();
  await page.pass(3 * waits.nextReplies);
  await page.say('continúa');
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Copia la carpeta']);
});

test('long after a stop "continúa" on the phone is a yes to what it was asked last', async () => {
  const page = await openPage(newWorld());
  await page.write('Copia la carpeta');
  await page.stop();
  for (const month of ['enero', 'febrero']) {
    await page.say(`Prepara el informe de ${month}`);
    await page.reply('Informe listo. ¿Preparo también el siguiente?');
    await page.pass(1000);
  }
  await page.say('continúa');
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['continúa']);
  await page.reply('Preparado, con todos los datos.');
  await page.pass(1000);
  await page.say('continúa');
  expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Copia la carpeta']);
});

test.each(['Adelante', 'Sí'])(
  'after a stop "%s" answers a question on the phone, and starts nothing else',
  async (word) => {
    const page = await openPage(newWorld());
    await page.write('Copia la carpeta');
    await page.write('Borra la carpeta de pruebas');
    await page.stop();
    await page.say('Prepara el informe');
    await page.reply('@@ZUV:await_user:¿Lo envío a Eva?@@');
    await page.pass(1000);
    await page.say(word);
    expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Prepara el informe']);
    await page.reply('Enviado a Eva.');
    await page.pass(3 * waits.nextReplies);
    expect(asks(page).at(-1)).toBe(word);
  },
);

test.each(['continúa', 'sigue'])(
  'after a stop "%s" is for an order from the phone that has failed, first',
  async (word) => {
    const page = await openPage(newWorld());
    await page.write('Copia la carpeta');
    await page.stop();
    await page.say('Prepara el informe');
    await page.asked.at(-1)?.fail('Caído', { needsUser: true });
    await page.pass(1000);
    await page.say(word);
    expect(page.chat.panel._turnTaskUsers?.map(({ content }) => content)).toEqual(['Prepara el informe']);
    expect(page.told()).not.toContain('stopped');
  },
);

test('after a stop and an order from the phone the other agents can report, and nothing pushes what was stopped', async () => {
  const page = await openPage(newWorld());
  await page.write('Haz las tarjetas');
  await page.stop();
  await page.say('Pide a Web que publique');
  expect(page.mayPush()).toBe(true);
  await page.reply('Se lo he pedido.');
  await page.pass(1000);
  expect(page.mayPush()).toBe(false);
  await page.deliver('La web está publicada');
  await page.pass(0);
  expect(asks(page).at(-1)).toBe('La web está publicada');
  await page.reply('He visto que la web está publicada.');
  await page.pass(1000);
  expect([page.chat.panel.busy, page.mayPush()]).toEqual([false, false]);
  await page.write('Pinta la puerta');
  await page.reply('Pintada');
  await page.pass(1000);
  expect(page.mayPush()).toBe(true);
});

test('a phone that says yes to its own question after a stop has nothing else go on', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.say('¿Qué queda?');
  await page.reply('La web está lista. ¿La publico?');
  await page.write('Copia la carpeta');
  await page.write('Borra la carpeta de pruebas');
  await page.stop();
  await page.say('Adelante');
  expect(page.told()).toContain('¿La publico?');
  await page.reply('Publicada');
  await page.pass(1000);
  expect([asks(page), answers(world).at(-1)]).toEqual([
    ['¿Qué queda?', 'Copia la carpeta', 'Adelante'],
    `Publicada\n\n${STOPPED}`,
  ]);
});

test('what the user writes at the computer after a stop goes on as ever, whatever his phone has said', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.write('Copia la carpeta');
  await page.write('Borra la carpeta de pruebas');
  await page.stop();
  await page.say('¿Qué tiempo hace?');
  await page.write('Pinta la puerta');
  for (const text of ['Sol', 'Pintada', 'Borrada']) await page.reply(text);
  expect([asks(page).slice(1), answers(world)]).toEqual([
    ['¿Qué tiempo hace?', 'Pinta la puerta', 'Borra la carpeta de pruebas'],
    ['Sol'],
  ]);
});

test('▶ on a card after a stop leaves the rest of the chat to "continúa", on the phone too', async () => {
  const world = newWorld();
  const page = await openPage(world);
  await page.write('Copia la carpeta');
  await page.write('Borra la carpeta de pruebas');
  await page.stop();
  await page.play();
  await page.say('¿Qué tiempo hace?');
  await page.reply('Sol');
  await page.pass(3 * waits.nextReplies);
  expect([asks(page).slice(1), answers(world)]).toEqual([['¿Qué tiempo hace?'], [`Sol\n\n${STOPPED}`]]);
});

test('wherever the page dies that answers a phone after a stop, what was stopped stays so', async () => {
  for (let effects = 0; effects < 40; effects++) {
    const world = newWorld();
    const first = await openPage(world);
    await first.write('Copia la carpeta');
    await first.write('Borra la carpeta de pruebas');
    await first.stop();
    first.dieIn(effects);
    await first.say('¿Qué tiempo hace?');
    await first.reply('Sol');
    const next = await openPage(world);
    await next.reply('Sol');
    await next.pass(3 * waits.nextReplies);
    await next.say('¿Y mañana?');
    await next.reply('Lluvia');
    await next.pass(3 * waits.nextReplies);
    expect([effects, asks(next).filter((text) => text?.includes('carpeta'))]).toEqual([effects, []]);
    expect([effects, answers(world)]).toEqual([effects, [`Sol\n\n${STOPPED}`, 'Lluvia']]);
    await next.say('continúa');
    await next.reply('Copiada');
    expect([effects, asks(next).at(-1)]).toEqual([effects, 'Borra la carpeta de pruebas']);
  }
});

test('what an earlier version has told a phone counts as read there', async () => {
  const world = newWorld();
  const history = [
    { role: 'user', content: '¿Qué queda?', ts: 1, _tg: CHAT, _tgUpdateId: 1, _tgGen: 1, _tgTold: 2 },
    { role: 'assistant', content: 'La web. ¿La publico?', ts: 2 },
    { role: 'user', content: 'Mira la carpeta', ts: 3 },
    { role: 'assistant', content: '¿La borro?', ts: 4 },
  ];
  world.disk.setItem('zuvHistory', JSON.stringify(history));
  const page = await openPage(world);
  await page.say('Sí');
  expect(page.told()).toContain('¿La publico?');
});
