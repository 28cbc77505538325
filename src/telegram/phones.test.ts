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
    async say(text: string, chatId = CHAT) {
      world.unconfirmed.push({ updateId: ++world.updates, chatId, text });
      await poll();
    },
    async reply(text: string, more?: object) {
      await asked.at(-1)?.answer(text, more);
      await pass(0);
    },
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
  expect([answers(world), answers(world, '43')]).toEqual([['Para los dos'], ['Para el tercero']]);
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
