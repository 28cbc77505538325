// A year with data roots: after each step the user finds the cards, workspaces, queues and unsent words that he expects.
import * as fs from 'node:fs';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../test/context.ts';
import { randomFrom } from '../../test/random.ts';
import { memoryStorage } from '../../test/runner.ts';
import { createWorld, type World } from '../../test/world.ts';
import { newCard } from '../board/live/card.ts';
import { allCards, kbWriteBoard } from '../board/live/general.ts';
import { putOnTop } from '../board/live/order.ts';
import { createBoardService } from '../board/main/index.ts';
import { createAnswerer, type Reply } from '../board/main/thread/questions.ts';
import { createBoardSession } from '../board/session/index.ts';
import { createApi } from '../bridge/api.ts';
import type { StoredChats } from '../conversations/main/ports.ts';
import { readFirstList } from './first-list.ts';
import { PICK } from './main/first-run/boxes.ts';
import {
  adoptChosen,
  createKnown,
  dataRoot,
  type RootPorts,
  register,
  registerExport,
  resolveDataRoot,
} from './main/index.ts';
import { ROOT_STATE, rootStateIn } from './root-place.ts';
import { settle } from './settle.ts';
import { createStartState } from './start-state.ts';
import type { Writer } from './writer/context.ts';
import { kbUiEnviaADisco, sendAtStart } from './writer/send.ts';
import { createWriterState } from './writer-state.ts';

/** By then every save is on the disk, and nobody has looked yet whether the drive still answers. */
const SAVED = 4000;

const newComputer = (profile: string) => ({ profile, storage: memoryStorage() });

type Computer = ReturnType<typeof newComputer>;

/**
 * Starts the application, up to the page's board and list of workspaces. `chosen`: the folder that the user has picked in
 * the menu. `renamed`: the one that he shows when he is asked where his data root is.
 */
async function start(world: World, { profile, storage: stored }: Computer, chosen?: string, renamed = '') {
  const context = testContext({ world: { ...world, profile } });
  const { clock } = context;
  const { dialogs } = context.shell;
  dialogs.message.mockImplementation(async ({ buttons }) => buttons.indexOf(PICK));
  dialogs.pickFolder.mockResolvedValue(renamed);
  let reply: Reply | undefined;
  const board = createBoardService(context, (options) => {
    const answer = createAnswerer(options);
    return (call, args) => (reply = answer(call, args));
  });
  const ports = { ensureGlobalSkills() {}, rebasa: board.rebasa } as Partial<RootPorts> as RootPorts;
  if (chosen) adoptChosen(context, ports, chosen);
  await resolveDataRoot(context, ports, {});
  const main = { ...context, known: createKnown(context) };
  register(main, ports);
  registerExport(main, { caughtUp: async () => true }, ports);
  board.register({ isLoaded: () => true, isReadOnly: () => false } as Partial<StoredChats> as StoredChats);

  const line = {
    arguments: [],
    send() {},
    listen() {},
    invoke: (channel: string, args: unknown[]) => context.invoke(channel, ...args),
    /** The page stands still until the store has answered. */
    call(channel: string, args: unknown[]) {
      reply = undefined;
      const answer = context.call(channel, ...args);
      return reply ? (reply as Reply).answer : answer;
    },
  };
  const api = createApi(line as unknown as Parameters<typeof createApi>[0], clock);
  const showToast = () => {};
  const state = createStartState();
  const storage = settle({ api, clock, storage: stored, showToast }, state);
  const page = { api, clock, storage, showNews() {} };
  const writer: Writer = {
    ...page,
    showToast,
    state: createWriterState(),
    start: state,
    live: { WORKSPACES: [], activeWsId: null },
    listReplaced() {},
  };
  sendAtStart(writer);
  Object.assign(writer.live, readFirstList(writer, state));
  const session = createBoardSession({
    ...page,
    screen: { repaint() {}, syncEmbeds() {}, isShown: () => true, isEditing: () => false, refreshEditor() {} },
    chats: { areLoaded: () => true, inMemory: () => [], save: () => true, redrawPurged() {} },
    rebase: state._zuvRebase,
    flushLayout() {},
    releaseCardModels() {},
    cardsGone() {},
    toast() {},
    logError() {},
  });
  session.restauraTableroDelDisco();
  session.flushAtStart();
  await clock.advance(SAVED);
  return { ...main, api, session, writer, storage, root: dataRoot.zuvRootPath ?? '' };
}

/** What only the computer has on which it was written. */
const OWN = ['panelQueues', 'zuvDraftChanges'];

type Words = (string | null)[];

/** What the user has left in a data root. */
interface Left {
  cards: string[];
  folders: string[];
  own: Map<Computer, Words>;
  /** Where what is unfinished there goes on by itself. In a copy nobody has asked for that. */
  goesOn: Set<Computer>;
  /** Who has worked there since the backup was made. */
  since: Set<Computer>;
}

async function live() {
  const world = createWorld();
  const [desk, laptop] = [newComputer(world.profile), newComputer(join(world.home, 'laptop/ZUV'))];
  let at = desk;
  let count = 0;
  const name = (what: string) => `${what}${++count}`;
  const copyOf = (from: string) => {
    const to = join(world.home, name('root'));
    fs.cpSync(from, to, { recursive: true });
    return to;
  };
  const left = new Map<string, Left>();
  const empty = (): Left => ({ cards: [], folders: [], own: new Map(), goesOn: new Set([at]), since: new Set() });
  /** A copy has what lies on the disk, and nothing that waits. */
  const copied = ({ cards, folders }: Left): Left => ({
    cards: [...cards],
    folders: [...folders],
    own: new Map(),
    goesOn: new Set(),
    since: new Set(),
  });
  fs.mkdirSync(world.root, { recursive: true });
  left.set(world.root, empty());
  let app = await start(world, at, world.root);
  const here = () => left.get(app.root) ?? empty();
  const backup = { of: '', at: '' };

  const steps = {
    async work() {
      const { session, writer, storage, clock, root } = app;
      const board = kbWriteBoard(session.live.KB);
      if (!board) throw new Error('There is no board.');
      const card = newCard(session.live.KB, clock, { title: name('card') });
      board.cards[card.id] = card;
      putOnTop(board, 'waiting', card);
      session.saveKanban();
      const folder = name('space');
      fs.mkdirSync(join(root, folder));
      writer.live.WORKSPACES.push({ id: folder, name: folder, folder: join(root, folder), panels: [] });
      storage.setItem('workspaces', JSON.stringify(writer.live.WORKSPACES));
      kbUiEnviaADisco(writer);
      const words = OWN.map(() => JSON.stringify([name('word')]));
      for (const [index, key] of OWN.entries()) storage.setItem(key, words[index] ?? '');
      here().cards.push(card.title);
      here().folders.push(folder);
      here().own.set(at, words);
      await clock.advance(SAVED);
    },
    async restart() {
      app = await start(world, at);
    },
    async 'open a copy'() {
      const copy = copyOf(app.root);
      left.set(copy, copied(here()));
      app = await start(world, at, copy);
    },
    async 'open an empty folder'() {
      const folder = join(world.home, name('root'));
      fs.mkdirSync(folder);
      left.set(folder, empty());
      app = await start(world, at, folder);
    },
    async 'go back'() {
      const others = [...left.keys()].filter((root) => root !== app.root);
      app = await start(world, at, others[count % others.length] ?? app.root);
    },
    async 'rename the root'() {
      const to = join(world.home, name('root'));
      fs.renameSync(app.root, to);
      left.set(to, here());
      left.delete(app.root);
      app = await start(world, at, undefined, to);
      expect(app.root).toBe(to);
    },
    async 'back it up'() {
      Object.assign(backup, { of: app.root, at: copyOf(app.root) });
      here().since.clear();
    },
    /** The computer remembers the board and the list, and has finished since what was at work then. */
    async 'restore the backup'() {
      if (backup.of !== app.root) return;
      for (const computer of here().since) here().goesOn.delete(computer);
      fs.renameSync(app.root, join(world.home, name('old')));
      fs.cpSync(backup.at, app.root, { recursive: true });
      app = await start(world, at);
    },
    async 'lose the profile'() {
      fs.rmSync(at.profile, { recursive: true });
      at.storage.clear();
      for (const { own, goesOn } of left.values()) for (const known of [own, goesOn]) known.delete(at);
      app = await start(world, at, app.root);
    },
    async 'go to the other computer'() {
      at = at === desk ? laptop : desk;
      app = await start(world, at, app.root);
    },
    /** The version before told ordinary roots apart by nothing, so it was used with one alone. */
    async 'update from the version before'() {
      if (left.size > 1) return;
      at.storage.removeItem(ROOT_STATE);
      app = await start(world, at);
    },
    async 'open an export copy'() {
      const state = rootStateIn(app.storage) as Record<string, string>;
      const answer = await app.api.zuvExport(state, join(world.home, name('exports')));
      if (!answer.ok) throw new Error(answer.error);
      left.set(answer.path, { ...copied(here()), own: new Map([[at, here().own.get(at) ?? []]]) });
      app = await start(world, at, answer.path);
    },
  };

  return {
    steps,
    quit: () => app.shell.emit('will-quit'),
    noteUse: () => void here().since.add(at),
    /** What the user sees, and what he expects. */
    look() {
      const { root, session, writer, storage, known } = app;
      const { cards, folders, own, goesOn } = here();
      const places = writer.live.WORKSPACES.flatMap(({ folder }) => (folder ? relative(root, folder) : []));
      return {
        seen: {
          cards: allCards(session.live.KB)
            .map(({ title }) => title)
            .sort(),
          folders: places.sort(),
          own: OWN.map((key) => storage.getItem(key)),
          goesOn: known.isRootKnown(),
        },
        expected: {
          cards: [...cards].sort(),
          folders: [...folders].sort(),
          own: own.get(at) ?? OWN.map(() => null),
          goesOn: goesOn.has(at),
        },
      };
    },
  };
}

type Step = keyof Awaited<ReturnType<typeof live>>['steps'];

const WHILE_OPEN: Step[] = ['work', 'back it up'];

async function go(year: Iterable<Step>): Promise<void> {
  const { steps, quit, noteUse, look } = await live();
  const done: Step[] = [];
  for (const step of year) {
    done.push(step);
    if (!WHILE_OPEN.includes(step)) quit();
    await steps[step]();
    noteUse();
    const { seen, expected } = look();
    expect(seen, done.join(' → ')).toEqual(expected);
  }
}

test('a year', () =>
  go([
    ...['work', 'update from the version before', 'work', 'back it up', 'work', 'restore the backup'],
    ...['work', 'open a copy', 'work', 'go back', 'work', 'open an empty folder', 'work', 'rename the root'],
    ...['go back', 'go to the other computer', 'work', 'go to the other computer', 'open an export copy', 'work'],
    ...['go back', 'lose the profile', 'work', 'open a copy', 'restart', 'go back'],
  ] as Step[]));

test.each([1, 2, 3, 4, 5, 6, 7, 8])('another year (%i)', async (seed) => {
  const { pick } = randomFrom(seed);
  const names = Object.keys((await live()).steps) as Step[];
  await go(Array.from({ length: 25 }, (_, index) => (index % 2 ? pick(names) : 'work')));
});
