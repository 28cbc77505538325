/*
 * Runs the archive against a simulated browser whose pages can die between any two writes. A
 * `World` keeps what survives: clock, page storage and stored chats. `openPage` builds a fresh
 * page on it, with its own live history, and the tests compare the words once said with those in
 * the stored chats and the live chat together. A page has to save before another one is opened,
 * because a new page knows only what the world holds.
 */
import { expect, test } from 'vitest';
import { memoryChat } from '../../../../test/chat-host.ts';
import { manualClock } from '../../../../test/clock.ts';
import { randomFrom } from '../../../../test/random.ts';
import { memoryStorage } from '../../../../test/runner.ts';
import { MINUTE } from '../../../base/durations.ts';
import { storedManagerChat } from '../../../manager/chat/host.ts';
import type { ChatMessage } from '../../records.ts';
import { waits } from '../../waits.ts';
import { createArchive, type StoredPart } from './index.ts';

/**
 * Shortening starts at 8000 + 8000 = 16000 stored characters, and a part below 8000 / 2 = 4000
 * does not leave.
 */
const ROOM = { kept: 8000, part: 8000 };

/** What outlives a page. */
interface World {
  clock: ReturnType<typeof manualClock>;
  storage: ReturnType<typeof memoryStorage>;
  chats: Map<string, StoredPart>;
  /** The disk takes no chats. */
  refuses: boolean;
  /** Page storage takes so many characters. */
  limit: number;
}

/**
 * Months count from 0, so this is noon on 3 December 2026 in local time. That keeps the days in
 * the titles the same in every time zone.
 */
const newWorld = (): World => ({
  clock: manualClock(new Date(2026, 11, 3, 12).getTime()),
  storage: memoryStorage(),
  chats: new Map(),
  refuses: false,
  limit: Number.POSITIVE_INFINITY,
});

/**
 * Counts the values and not the keys. The limit in `setItem` uses the same measure, so a limit
 * taken from here is exactly full.
 */
function usedIn(storage: World['storage']): number {
  const keys = Array.from({ length: storage.length }, (_, at) => storage.key(at) ?? '');
  return keys.reduce((used, key) => used + (storage.getItem(key)?.length ?? 0), 0);
}

/** The manager's chat on a page that dies after so many effects on page storage and chats. */
function openPage(world: World) {
  const { clock, storage, chats } = world;
  const life = { effects: Number.POSITIVE_INFINITY };
  // With `effects` at 2, two effects happen and the third is dropped without an error, as on a
  // page that is gone. Infinity stays Infinity when decremented, so such a page lives on.
  const act = (effect: () => void) => life.effects-- > 0 && effect();
  const mortal = {
    ...storage,
    setItem(key: string, value: string): void {
      const growth = value.length - (storage.getItem(key)?.length ?? 0);
      // Only growth can fail: 50 characters in place of 80 fit even when storage is full.
      // Shortening relies on that, since its one write replaces a longer text.
      if (growth > 0 && usedIn(storage) + growth > world.limit) throw new Error('full');
      // Looks `setItem` up on the world's storage at each call, so a test that swaps the method
      // reaches pages already open.
      act(() => storage.setItem(key, value));
    },
    removeItem: (key: string) => void act(() => storage.removeItem(key)),
  };
  // The host, the archive and `say` share this one array, so it must be changed in place and never
  // replaced.
  const history: ChatMessage[] = [];
  const host = storedManagerChat({ storage: mortal, clock }, memoryChat().panel, history);
  const state = { isAtRest: true, cards: [] as string[] };
  // Taken once, as a page knows the chats that were there when it opened.
  const listed = new Set(chats.keys());
  const archive = createArchive(
    {
      clock,
      isStoreWell: () => !world.refuses,
      isListed: (id) => listed.has(id),
      async store(part) {
        // Listed even if the write below is refused or dropped. The archive then reads back
        // nothing for a listed id and has to store the part again.
        listed.add(part.id);
        // A clone, so that later changes to live messages do not reach what the disk holds.
        if (!world.refuses) act(() => chats.set(part.id, structuredClone(part)));
      },
      readBack: async (id) => structuredClone(chats.get(id)?.messages),
    },
    {
      title: 'Chat con Telvano',
      room: ROOM,
      history,
      storedLength: host.storedLength,
      // A page out of effects is never at rest, so it cuts nothing from its history any more.
      isAtRest: () => state.isAtRest && life.effects > 0,
      cardNames: () => state.cards,
      redraw() {},
      save: host.save,
    },
  );
  function say(content: string, more: Partial<ChatMessage> = {}): ChatMessage {
    const message: ChatMessage = { role: 'user', content, ts: clock.now(), ...more };
    history.push(message);
    return message;
  }
  // The archive pauses on the manual clock between its steps. Awaiting it without moving the clock
  // would never end, so the promise is taken first and awaited after the advance.
  async function shorten(): Promise<boolean> {
    const shortening = archive.shorten();
    await clock.advance(MINUTE);
    return shortening;
  }
  return { history, life, state, say, shorten, save: host.save, start: archive.start };
}

type Page = ReturnType<typeof openPage>;

/**
 * Leaves out the notices that the archive itself puts in, which nobody has said.
 */
const words = (messages: readonly ChatMessage[]) =>
  messages.filter(({ _aviso }) => !_aviso).map(({ content }) => content);

const archived = ({ chats }: World) => [...chats.values()].flatMap(({ messages }) => words(messages));

/** Orders with their answers, one a minute. */
async function talk({ clock }: World, { say, save }: Page, count: number, from = 0): Promise<void> {
  // Each pair holds at least 400 characters of filler, so 80 orders come to over 32000, twice what
  // starts a shortening. None is pending, so all may leave.
  for (let at = from; at < from + count; at++) {
    say(`${at} pide ${'x'.repeat(200)}`, { _taskExecution: `t${at}`, _taskPending: false });
    say(`${at} hecho ${'y'.repeat(200)}`, { role: 'assistant' });
    await clock.advance(MINUTE);
  }
  // The archive measures the stored length, so it would see nothing of the talk without this save.
  save();
}

test('the oldest part of a long chat becomes chats of the history, each named after its days', async () => {
  const world = newWorld();
  const page = openPage(world);
  await talk(world, page, 10);
  await world.clock.advance(24 * 60 * MINUTE);
  await talk(world, page, 70, 10);
  const said = words(page.history);
  expect(await page.shorten()).toBe(true);
  // Compared unsorted: with no open task, the parts followed by the live chat must give the talk
  // in its old order.
  expect([...archived(world), ...words(page.history)]).toEqual(said);
  const titles = [...world.chats.values()].map(({ title }) => title);
  // The ten orders of the first day do not fill a part of 8000 characters, so the first part runs
  // on into the next day.
  expect(titles[0]).toBe('Chat con Telvano, 3–4 dic 2026');
  expect(page.history[0]).toMatchObject({ role: 'assistant', content: expect.stringContaining(`«${titles.at(-1)}»`) });
  // The loop ends when its count falls below 16000. The bound is 8000 + 12000 = 20000, because
  // that count leaves out the notices added on the way.
  expect(usedIn(world.storage)).toBeLessThan(ROOM.kept + 1.5 * ROOM.part);
  expect(openPage(world).history).toEqual(page.history);
  // A second call finds the chat short enough: it answers true and stores no further part.
  expect([await page.shorten(), world.chats.size]).toEqual([true, titles.length]);
});

test('an open task stays with all that speaks of it, and so does what cards still need', async () => {
  const world = newWorld();
  const page = openPage(world);
  const { say, state } = page;
  await talk(world, page, 5);
  // The group `g1` becomes one of the open task's names, and the question below is tied to the
  // task by it.
  const wait = { ids: [], reason: '¿Cuál?', entries: [{ group: 'g1', createdAt: 1, reason: '¿Cuál?', ids: [] }] };
  say('abierta', { _taskExecution: 'open', _taskPending: true, _taskWaitingUser: wait });
  say('¿Cuál?', { role: 'assistant', waitingForUser: true, _waitGroups: ['g1'] });
  await talk(world, page, 5, 5);
  say('nota a la abierta', { _duenos: ['open'], _taskPending: false });
  say('vale', { role: 'assistant' });
  // Still pending, but stopped, so it does not count as open and has to leave.
  say('parada', { _taskExecution: 'stopped', _taskPending: true, _taskStopped: true });
  say('parado', { role: 'assistant' });
  say('tarjeta', { kbCardIds: ['k1'], _taskPending: false });
  say('revísala', { role: 'assistant' });
  // `k2` is not among the cards set below. This message stays only because the answer after it
  // carries the line `zuv|1`, and a stretch stays or leaves as a whole.
  say('otra tarjeta', { kbCardIds: ['k2'], _taskPending: false });
  say('con su línea', { role: 'assistant', appRk: 'zuv|1' });
  await talk(world, page, 40, 10);
  // Set before shortening, since the archive asks for the names anew for each part.
  state.cards = ['k1', 'zuv|1'];
  await page.shorten();
  const first = words(page.history).slice(0, 8);
  expect(first).toEqual([
    'abierta',
    '¿Cuál?',
    'nota a la abierta',
    'vale',
    'tarjeta',
    'revísala',
    'otra tarjeta',
    'con su línea',
  ]);
  expect(archived(world)).toContain('parada');
});

test('a store that refuses costs nothing, and the part leaves once it takes chats again', async () => {
  const world = newWorld();
  const page = openPage(world);
  await talk(world, page, 60);
  const said = words(page.history);
  world.refuses = true;
  page.start();
  await world.clock.advance(30 * MINUTE);
  expect([words(page.history), world.chats.size]).toEqual([said, 0]);
  world.refuses = false;
  // After a failed look the next wait is capped at `longChatAtMost`. Twice that leaves time for a
  // look and for the pauses of the shortening.
  await world.clock.advance(2 * waits.longChatAtMost);
  expect(world.chats.size).toBeGreaterThan(0);
  expect([...archived(world), ...words(page.history)]).toEqual(said);
});

test('page storage that is full to the last character gets room again', async () => {
  const world = newWorld();
  const first = openPage(world);
  await talk(world, first, 600);
  // The limit is what is used now, so one more message cannot be stored.
  world.limit = usedIn(world.storage);
  const page = openPage(world);
  page.say('No cabe');
  expect(page.save()).toBe(false);
  const said = words(page.history);
  await page.shorten();
  expect(page.save()).toBe(true);
  // Read through a new page, which shows that the message refused before has now reached storage.
  expect([...archived(world), ...words(openPage(world).history)]).toEqual(said);
});

test('what page storage would not let go is not taken for more that has to leave', async () => {
  const world = newWorld();
  const page = openPage(world);
  await talk(world, page, 200);
  const said = words(page.history);
  const { removeItem, setItem } = world.storage;
  const refuse = () => {
    throw new Error('locked');
  };
  // The first look cuts the live history but cannot save it, so storage keeps its old length.
  // Later looks must only retry the save: going by that length, they would cut an already short
  // chat again and again.
  Object.assign(world.storage, { setItem: refuse, removeItem: refuse });
  for (let look = 0; look < 5; look++) await page.shorten();
  // Counts contents without their JSON, hence half of `kept`.
  expect(words(page.history).join('').length).toBeGreaterThan(ROOM.kept / 2);
  Object.assign(world.storage, { setItem, removeItem });
  await page.shorten();
  expect([...archived(world), ...words(openPage(world).history)]).toEqual(said);
});

/** Each message once, and what is open in the chat itself. */
function check(world: World, said: readonly string[], open: ReadonlySet<string>, when: string): void {
  const live = words(openPage(world).history);
  const all = [...archived(world), ...live];
  // Sorted, because an open task stays behind while younger messages leave. A doubled word still
  // shows, as it makes the list longer.
  expect(all.toSorted(), when).toEqual([...said].sort());
  for (const content of open) expect(live, when).toContain(content);
}

test.each([1, 2, 3, 4, 5, 6, 7, 8])('wherever pages die, no word is lost or doubled (walk %i)', async (seed) => {
  // Drawn from the seed, so that a failing walk can be run again.
  const { below, pick } = randomFrom(seed);
  const chance = (percent: number) => below(100) < percent;
  const world = newWorld();
  let page = openPage(world);
  const said: string[] = [];
  const open = new Set<string>();
  for (let turn = 0; turn < 400; turn++) {
    // The turn number makes each text unique, so a loss or a double cannot hide behind an equal
    // text.
    const order = `${turn} ${'x'.repeat(below(600))}`;
    const isOpen = chance(5);
    page.say(order, { _taskExecution: `t${turn}`, _taskPending: isOpen });
    page.say(`re ${order}`, { role: 'assistant' });
    if (isOpen) open.add(order);
    said.push(order, `re ${order}`);
    // The page still has unlimited effects here, because one given a count is replaced before the
    // next turn. So whatever is in `said` has been saved.
    page.save();
    if (chance(10) && open.size > 0) {
      const done = pick([...open]);
      open.delete(done);
      // An open task is looked for in the live chat only, where it must have stayed. Once done, it
      // may leave.
      Object.assign(page.history.find(({ content }) => content === done) ?? {}, { _taskPending: false });
      page.save();
    }
    world.refuses = chance(20);
    page.state.isAtRest = chance(80);
    if (chance(30)) {
      // With 0 to 7 effects the page may die after storing a part and before saving the shorter
      // chat. The words are then in both places until a later page derives the same id and cuts
      // the part.
      page.life.effects = chance(50) ? below(8) : Number.POSITIVE_INFINITY;
      await page.shorten();
    }
    if (page.life.effects !== Number.POSITIVE_INFINITY) page = openPage(world);
    await world.clock.advance(below(60) * MINUTE);
  }
  world.refuses = false;
  page.state.isAtRest = true;
  // Clears up what the last dead page has left in both places; without it the check could find
  // doubled words.
  await page.shorten();
  check(world, said, open, `walk ${seed}`);
  // Shows that the walk has really archived: 400 turns of two texts, each about 300 characters
  // long on average, fill many parts.
  expect(world.chats.size).toBeGreaterThan(5);
});
