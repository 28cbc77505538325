// A year with data roots: after each step the user finds the cards, workspaces, chats, loops, queues and unsent words that
// he expects.
import * as fs from 'node:fs';
import { join, relative } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type Computer, newComputer, startOn } from '../../test/computer.ts';
import { said } from '../../test/conversations.ts';
import { randomFrom } from '../../test/random.ts';
import { createWorld } from '../../test/world.ts';
import { newCard } from '../board/live/card.ts';
import { allCards, kbWriteBoard } from '../board/live/general.ts';
import { putOnTop } from '../board/live/order.ts';
import { ROOT_STATE, rootStateIn } from './root-place.ts';

// All years share the data root in use: one that went on after its time would spoil the next.
vi.setConfig({ testTimeout: 120_000 });

/** What only the computer has on which it was written. */
const OWN = ['panelQueues', 'zuvDraftChanges'];

type Words = (string | null)[];

/** What the user has left in a data root. */
interface Left {
  cards: string[];
  folders: string[];
  /** The workspaces, by their folders, whose chats and loops are there: those lie in the data root alone. */
  files: string[];
  own: Map<Computer, Words>;
  /** Where the data root's own loops go on by themselves. In a copy nobody has asked for that. */
  goesOn: Set<Computer>;
  /** The workspaces whose loops were begun on a computer, or let in there. */
  begun: Map<Computer, string[]>;
  /** Who has worked there since the backup was made. */
  since: Set<Computer>;
}

const sorted = (lists: Record<string, string[]>) =>
  Object.fromEntries(Object.entries(lists).map(([name, list]) => [name, list.toSorted()]));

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
  /** A copy has what lies on the disk, and nothing that waits. */
  const copied = ({ cards, folders, files }: Pick<Left, 'cards' | 'folders' | 'files'>): Left => ({
    cards: [...cards],
    folders: [...folders],
    files: [...files],
    own: new Map(),
    goesOn: new Set(),
    begun: new Map(),
    since: new Set(),
  });
  const empty = (): Left => ({ ...copied({ cards: [], folders: [], files: [] }), goesOn: new Set([at]) });
  fs.mkdirSync(world.root, { recursive: true });
  left.set(world.root, empty());
  let app = await startOn(world, at, { chosen: world.root });
  const here = () => left.get(app.root) ?? empty();
  const backup = { of: '', at: '', files: [] as string[] };

  const steps = {
    async work() {
      const { api, board, layout, loops, storage, clock, root } = app;
      const general = kbWriteBoard(board.KB);
      if (!general) throw new Error('There is no board.');
      const card = newCard(board.KB, clock, { title: name('card') });
      general.cards[card.id] = card;
      putOnTop(general, 'waiting', card);
      const space = name('space');
      const folder = join(root, space);
      fs.mkdirSync(folder);
      layout.WORKSPACES.push({ id: space, name: space, folder, panels: [] });
      await api.convUpsert({ id: space, title: space, folder, messages: [said(`Lee ${folder}/notas.md`)] });
      for (const scope of [null, folder]) {
        loops.createLoop({ name: space, gate: `ls ${folder}/entrada`, folder: scope });
      }
      const words = OWN.map(() => JSON.stringify([name('word')]));
      for (const [index, key] of OWN.entries()) storage.setItem(key, words[index] ?? '');
      here().cards.push(card.title);
      here().folders.push(space);
      here().files.push(space);
      here().begun.set(at, [...(here().begun.get(at) ?? []), space]);
      here().own.set(at, words);
      await app.save();
    },
    async restart() {
      app = await startOn(world, at);
    },
    /** The user lets in what came along. */
    async 'say yes'() {
      here().goesOn.add(at);
      here().begun.set(at, [...here().files]);
      app = await startOn(world, at, { saysYes: true });
    },
    async 'open a copy'() {
      const copy = copyOf(app.root);
      left.set(copy, copied(here()));
      app = await startOn(world, at, { chosen: copy });
    },
    async 'open an empty folder'() {
      const folder = join(world.home, name('root'));
      fs.mkdirSync(folder);
      left.set(folder, empty());
      app = await startOn(world, at, { chosen: folder });
    },
    async 'go back'() {
      const others = [...left.keys()].filter((root) => root !== app.root);
      app = await startOn(world, at, { chosen: others[count % others.length] ?? app.root });
    },
    async 'rename the root'() {
      const to = join(world.home, name('root'));
      fs.renameSync(app.root, to);
      left.set(to, here());
      left.delete(app.root);
      if (backup.of === app.root) backup.of = to;
      app = await startOn(world, at, { renamed: to });
      expect(app.root).toBe(to);
    },
    /** This computer still knows the board, the list and what waits. The other one finds less than it has left. */
    async 'lose the root'() {
      for (const computer of [desk, laptop]) if (computer !== at) here().goesOn.delete(computer);
      const to = join(world.home, name('root'));
      fs.mkdirSync(to);
      fs.rmSync(app.root, { recursive: true });
      left.set(to, { ...here(), files: [] });
      left.delete(app.root);
      app = await startOn(world, at, { renamed: to });
      expect(app.root).toBe(to);
    },
    async 'back it up'() {
      Object.assign(backup, { of: app.root, at: copyOf(app.root), files: [...here().files] });
      here().since.clear();
    },
    /** The computer remembers the board and the list, and has finished since what was at work then. */
    async 'restore the backup'() {
      if (backup.of !== app.root) return;
      for (const known of [here().goesOn, here().begun]) for (const computer of here().since) known.delete(computer);
      fs.renameSync(app.root, join(world.home, name('old')));
      fs.cpSync(backup.at, app.root, { recursive: true });
      here().files = [...backup.files];
      app = await startOn(world, at);
    },
    async 'lose the profile'() {
      fs.rmSync(at.profile, { recursive: true });
      at.storage.clear();
      for (const { own, goesOn, begun } of left.values()) for (const known of [own, goesOn, begun]) known.delete(at);
      app = await startOn(world, at, { chosen: app.root });
    },
    async 'go to the other computer'() {
      at = at === desk ? laptop : desk;
      app = await startOn(world, at, { chosen: app.root });
    },
    /** The version before told ordinary roots apart by nothing, so it was used with one alone. */
    async 'update from the version before'() {
      if (left.size > 1) return;
      at.storage.removeItem(ROOT_STATE);
      app = await startOn(world, at);
    },
    async 'open an export copy'() {
      const state = rootStateIn(app.storage) as Record<string, string>;
      const answer = await app.api.zuvExport(state, join(world.home, name('exports')));
      if (!answer.ok) throw new Error(answer.error);
      left.set(answer.path, { ...copied(here()), own: new Map([[at, here().own.get(at) ?? []]]) });
      app = await startOn(world, at, { chosen: answer.path });
    },
  };

  return {
    steps,
    quit: () => app.quit(),
    noteUse: () => void here().since.add(at),
    /** What the user sees, and what he expects. */
    async look() {
      const { root, api, board, layout, loops, storage } = app;
      const { cards, folders, files, own, goesOn, begun } = here();
      const goesOnIn = (space: string, scope: string) =>
        begun.get(at)?.includes(space) || (scope === '' && goesOn.has(at));
      const below = (path: string | null = '') => (path ?? '').replaceAll(`${root}/`, '');
      const seen = {
        cards: allCards(board.KB).map(({ title }) => title),
        folders: layout.WORKSPACES.flatMap(({ folder }) => (folder ? relative(root, folder) : [])),
        chats: (await api.convLoad()).map(({ title, folder }) => `${title} in ${below(folder)}`),
        loops: loops.LOOPS.map((loop) => {
          const does = loops.mayBegin(loop, false) ? 'goes on' : 'waits';
          return `${loop.name} in ${below(loop.folder)} ${does}: ${below(loop.gate)}`;
        }),
      };
      const expected = {
        cards,
        folders,
        chats: files.map((space) => `${space} in ${space}`),
        loops: files.flatMap((space) =>
          ['', space].map(
            (scope) => `${space} in ${scope} ${goesOnIn(space, scope) ? 'goes on' : 'waits'}: ls ${space}/entrada`,
          ),
        ),
      };
      return {
        seen: { ...sorted(seen), own: OWN.map((key) => storage.getItem(key)) },
        expected: { ...sorted(expected), own: own.get(at) ?? OWN.map(() => null) },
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
    if (!WHILE_OPEN.includes(step)) await quit();
    await steps[step]();
    noteUse();
    const { seen, expected } = await look();
    expect(seen, done.join(' → ')).toEqual(expected);
  }
}

test('a year', () =>
  go([
    ...['work', 'update from the version before', 'work', 'back it up', 'work', 'restore the backup', 'work'],
    ...[
      'back it up',
      'rename the root',
      'work',
      'restore the backup',
      'work',
      'open a copy',
      'work',
      'say yes',
      'go back',
    ],
    ...[
      'work',
      'open an empty folder',
      'work',
      'rename the root',
      'go back',
      'go to the other computer',
      'work',
      'say yes',
    ],
    ...[
      'go to the other computer',
      'open an export copy',
      'work',
      'go back',
      'lose the profile',
      'work',
      'open a copy',
    ],
    ...['restart', 'go back', 'lose the root', 'work'],
  ] as Step[]));

test.each([1, 2, 3, 4, 5, 6])('another year (%i)', async (seed) => {
  const { pick } = randomFrom(seed);
  const names = Object.keys((await live()).steps) as Step[];
  await go(Array.from({ length: 25 }, (_, index) => (index % 2 ? pick(names) : 'work')));
});
