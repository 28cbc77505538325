// The manager's real chat and its real turns, with phones, a relay and files that the test plays.

import { systemClock } from '../src/base/clock.ts';
import type { Api } from '../src/bridge/api.ts';
import { storedManagerChat } from '../src/manager/chat/host.ts';
import { createAgentDirectives } from '../src/outcome/directives/index.ts';
import type { AgentWorld } from '../src/outcome/directives/world.ts';
import type { OutboxEntry, TelegramIncoming, TelegramSendAnswer } from '../src/telegram/channels.ts';
import { tgChunks } from '../src/telegram/chunks.ts';
import { createPhones } from '../src/telegram/phones.ts';
import { directive } from './agent-world.ts';
import { manualClock } from './clock.ts';
import { openOwnChat } from './own-chat.ts';
import { memoryStorage } from './runner.ts';

export const CHAT = '42';
export const WORKING = 'Procesando…';
export const RECEIVED = 'Recibido — estoy terminando otra tarea y te respondo en cuanto acabe.';

/** The manager may read one chat, and knows no workspace. */
const orders = createAgentDirectives({
  clock: systemClock,
  hasPlace: () => false,
  chats: () => [{ id: 'x', title: 'Nóminas' }],
  newestMessages: async () => [{ role: 'assistant', content: 'Eva cobra 1200' }],
  agentsOf: () => ({ refusal: 'there is no workspace “web”', told: 'no hay ningún espacio “web”.' }),
} as unknown as AgentWorld);

/** What outlives a page. */
export interface World {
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

export const newWorld = (): World => ({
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
export const shown = ({ arrived }: World, chat = CHAT) =>
  [...arrived].flatMap(([key, text]) => (pieceOf(key)[0] === chat ? text : []));

/** What a phone shows, without the signs of life. */
export const answers = (world: World, chat = CHAT) =>
  shown(world, chat).filter((text) => text !== WORKING && text !== RECEIVED);

/** `effects`: after so many on page storage, files and relay, the page is dead. */
export async function openPage(world: World, effects = Number.POSITIVE_INFINITY) {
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

export type Page = Awaited<ReturnType<typeof openPage>>;

export const LIMIT = "You've hit your usage limit · resets in 2h";
export const READS = `Lo miro.${directive('read_agent', { chat: 'Nóminas' })}`;
