// A page that dies after any of its effects, and the next one, which goes on with what it left.
import type { KeyValueStorage } from '../src/base/storage.ts';
import type { Conversation } from '../src/conversations/records.ts';
import type { LeftTurn } from '../src/turns/records.ts';
import type { RunnerPorts } from '../src/turns/runner/ports.ts';
import { type ManualClock, manualClock } from './clock.ts';
import { memoryStorage, openRunner, openStored, RAN, type Scripted } from './runner.ts';

const CHAT = 'c1';

/** What outlives a page. */
export interface World {
  clock: ManualClock;
  storage: KeyValueStorage;
  chats: Map<string, Conversation>;
  /** The turn whose end no page has stored yet, and the reply that the engine keeps of it. */
  left?: LeftTurn;
  reply: string;
}

export const emptyWorld = (): World => ({
  clock: manualClock(),
  storage: memoryStorage(),
  chats: new Map(),
  reply: '',
});

export function openMortalPage(world: World, ports: Scripted = {}) {
  const { clock, storage, chats } = world;
  const life = { effects: Number.POSITIVE_INFINITY };
  /** Once the page is dead, nothing happens. */
  function act(effect: () => unknown): void {
    if (life.effects > 0) effect();
    life.effects--;
  }
  const engine: Partial<RunnerPorts['api']> = {
    leftTurns: async () => (world.left ? [world.left] : []),
    turnAnswer: async () => ({ ...RAN, text: world.reply }),
    turnStored: () => act(() => delete world.left),
  };
  const opened = openRunner(
    {
      ...ports,
      api: engine as RunnerPorts['api'],
      storage: {
        ...storage,
        setItem: (key, value) => act(() => storage.setItem(key, value)),
        removeItem: (key) => act(() => storage.removeItem(key)),
      },
    },
    clock,
  );
  const chat = openStored(opened, CHAT, chats.get(CHAT));
  chat.disk.chats.get = (id) => chats.get(id);
  chat.disk.chats.set = (id, saved) => {
    act(() => chats.set(id, saved));
    return chats;
  };

  return {
    ...opened,
    ...chat,
    chat,
    life,
    act,
    /** The agent ends the latest turn. `state` is that in which a next page would find it. */
    async reply(text: string, state: LeftTurn['state'] = 'ended') {
      world.left = { reqId: chat.panel.reqId ?? '', convId: CHAT, state, startedAt: clock.now(), actions: [] };
      world.reply = text;
      await clock.advance(1);
      await opened.asked.at(-1)?.answer(text);
    },
    /** Goes on with what an earlier page has left. */
    async resume() {
      await opened.runner.leftTurns.load();
      opened.runner.resume.maybeResume(chat.host);
      await clock.advance(1000);
    },
  };
}
