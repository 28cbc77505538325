/*
 * Runs the loop files against real folders on disk and checks what a load returns, what a save
 * answers and what the files then hold. Most tests write a file behind the back of the code, then
 * save, and expect a refusal with the scope in `unread` until a load has read that file. What was
 * read or written is remembered by each instance of the files, so a second call of `open` behaves
 * like another start or another application. The folders and the data root are set up anew before
 * each test.
 */
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { filesIn } from '../../../test/files.ts';
import { fileOf, openLoopFolders, putLoops as put } from '../../../test/loop-folders.ts';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import type { World } from '../../../test/world.ts';
import type { RunModes } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { LoopsSaveRequest } from '../channels.ts';
import type { StoredLoop } from '../records.ts';
import { createLoopFiles } from './files.ts';

/**
 * Compared with `toEqual` where `unread` matters to the last entry, and with `toMatchObject` where
 * further fields may be there.
 */
const NOT_SAVED = { ok: false, error: 'No se pudo guardar el estado de bucles' };

let world: World;
let uno: string;
let dos: string;

beforeEach(() => {
  ({ world, uno, dos } = openLoopFolders());
});

/** Opens the files as a start of the application finds them. */
function open({ see = () => {}, modes }: { see?(operation: FileOperation): void; modes?: Partial<RunModes> } = {}) {
  // `see` hears of file operations and may throw or change files itself, which is how tests fail a
  // step or slip in between two.
  return createLoopFiles(testContext({ world, modes, services: { fs: watchedFs(see) } }));
}

const loop = (id: string, folder: string | null = null, more: Partial<StoredLoop> = {}) =>
  storedLoop({ id, folder, ...more });

const textIn = (scope: string | null) => fs.readFileSync(fileOf(scope), 'utf8');

const idsIn = (scope: string | null) => JSON.parse(textIn(scope)).map(({ id }: StoredLoop) => id);

/**
 * Both folders are named even when no loop lies in them, so a save also reaches a file that has
 * just lost its last loop.
 */
const request = (loops: StoredLoop[], folders: LoopsSaveRequest['folders'] = [uno, dos]) => ({ loops, folders });

test('each loop lies in the file of its scope and comes back from there', async () => {
  const loops = [loop('a'), loop('b', dos), loop('c'), loop('d', uno)];
  // `undefined` stands for the data root. `dos` is not among the folders, but loop `b` names it,
  // and that is enough for its file to be written.
  expect(await open().save(request(loops, [undefined, uno]))).toEqual({ ok: true });
  expect([null, uno, dos].map(idsIn)).toEqual([['a', 'c'], ['d'], ['b']]);
  expect(fs.statSync(fileOf(null)).mode & 0o777).toBe(0o600);

  // The folder in the file is not one of its scope's names, so the load puts the scope's own in
  // its place. The retired model becomes null.
  put(dos, JSON.stringify([loop('b', '/moved/from', { model: 'opencode:x' as never })]));
  const files = open();
  const loaded = await files.load([undefined, uno, dos]);
  expect(loaded).toEqual([loops[0], loops[2], loops[3], { ...loops[1], model: null }]);

  // Only `a` and `c` are left, both of the data root. The other two files are emptied to `[]`, not
  // removed.
  expect(await files.save(request(loaded.slice(0, 2)))).toEqual({ ok: true });
  expect([null, uno, dos].map(textIn)).toEqual([JSON.stringify(loaded.slice(0, 2)), '[]', '[]']);
});

test('only the file whose loops have changed is written', async () => {
  const files = open();
  const before = [loop('a'), loop('b', uno)];
  await files.save(request(before));
  // A file is replaced by renaming a new one over it, so a new inode number shows that it was
  // written.
  const places = () => [null, uno, dos].map((scope) => fs.statSync(fileOf(scope)).ino);
  const [root, first, second] = places();
  await files.save(request([loop('a'), loop('b', uno, { name: 'Otro' })]));
  expect(places()).toEqual([root, expect.not.toBeOneOf([first]), second]);
});

test.each([false, true])('strange links bring no loops from elsewhere, and leave none (web: %s)', async (isWeb) => {
  const context = testContext({ world, modes: { ZUV_WEB_MODE: isWeb } });
  // With no folder known, the links below must not be followed. `uno` has its whole data folder
  // linked, `dos` only the file in it.
  const files = createLoopFiles({ ...context, known: { ...context.known, isKnown: () => false } });
  for (const [folder, link, target] of [
    [uno, '.zuv', dos],
    [dos, '.zuv/loops.json', fileOf(null)],
  ] as const) {
    fs.mkdirSync(dirname(join(folder, link)), { recursive: true });
    fs.symlinkSync(target, join(folder, link));
  }
  put(null, JSON.stringify([loop('mine')]));
  const loaded = await files.load([uno, dos]);
  expect(loaded).toEqual([loop('mine')]);
  expect(await files.save(request(loaded))).toEqual({ ok: true });
  expect(await files.save(request([...loaded, loop('new', uno)]))).toMatchObject(NOT_SAVED);
  // A save through the link of `uno` would have put a `loops.json` right into `dos`.
  expect([fs.readdirSync(dos), fs.readdirSync(join(dos, '.zuv')), idsIn(null)]).toEqual([
    ['.zuv'],
    ['loops.json'],
    ['mine'],
  ]);
});

const LOOPS = JSON.stringify([loop('mine')]);

// `isLoaded` stands for a load that names only `dos`, so in no case has `uno` been read before the
// save.
test.each<[what: string, isLoaded: boolean, change: () => void]>([
  ['was never loaded', false, () => put(uno, LOOPS)],
  ['joined after the load', true, () => put(uno, LOOPS)],
  ['is cut', false, () => put(uno, LOOPS.slice(0, -9))],
  ['holds no list', false, () => put(uno, '{"loops":[]}')],
  ['holds more than loops', false, () => put(uno, `[null,${LOOPS.slice(1)}`)],
  [
    'is too large',
    false,
    () => {
      put(uno, LOOPS);
      // Lengthens the file to one byte more than the 16 MiB that are read at most.
      fs.truncateSync(fileOf(uno), 16 * 2 ** 20 + 1);
    },
  ],
])('a file that %s is left alone, and the others are written', async (_what, isLoaded, change) => {
  const files = open();
  if (isLoaded) await files.load([dos]);
  change();
  const before = fs.readFileSync(fileOf(uno));
  const answer = await files.save(request([loop('a'), loop('b', uno), loop('c', dos)]));
  expect(answer).toEqual({ ...NOT_SAVED, unread: [uno] });
  expect(fs.readFileSync(fileOf(uno)).equals(before)).toBe(true);
  expect([null, dos].map(idsIn)).toEqual([['a'], ['c']]);
});

test('a file that only the page before this one was told of is left alone', async () => {
  put(uno, LOOPS);
  const files = open();
  await files.load([uno]);
  // This load names no folder, so what was known of `uno` is forgotten. Otherwise the empty list
  // below would replace loops that the new page was never told of.
  await files.load([]);
  expect(await files.save(request([]))).toMatchObject({ unread: [uno] });
  expect(textIn(uno)).toBe(LOOPS);
});

test('a file that cannot be read stays as it is, also after it was loaded', async () => {
  put(uno, LOOPS);
  fs.truncateSync(fileOf(uno), 16 * 2 ** 20 + 1);
  const files = open();
  expect(await files.load([uno])).toEqual([]);
  expect(await files.save(request([loop('a', uno)]))).toMatchObject({ unread: [uno] });
  // An empty file counts as an empty list, not as damage, so after a load it may be replaced.
  put(uno, '');
  await files.load([uno, dos]);
  expect(await files.save(request([loop('a', uno)]))).toEqual({ ok: true });
});

test('a damaged file gets a name of its own before it is replaced, and is told once', async () => {
  const context = testContext({ world });
  const told = vi.spyOn(context.window, 'send');
  const files = createLoopFiles(context);
  const beside = () =>
    Object.fromEntries(Object.entries(filesIn(join(uno, '.zuv'))).filter(([name]) => name.startsWith('loops')));
  const now = context.clock.now();
  const cut = LOOPS.slice(0, -9);
  put(uno, cut);
  // The second load finds the same text, so the page is not told again.
  for (let loads = 0; loads < 2; loads++) expect(await files.load([uno])).toEqual([]);
  expect([beside(), told.mock.calls]).toEqual([{ 'loops.json': cut }, [['loops:damaged']]]);

  const ours = [loop('a', uno)];
  // The first save renames the damaged file and writes the new one. The second finds its text
  // already there and writes nothing.
  for (let saves = 0; saves < 2; saves++) expect(await files.save(request(ours))).toEqual({ ok: true });
  const kept = { 'loops.json': JSON.stringify(ours), [`loops.json.corrupt-${now}`]: cut };
  expect(beside()).toEqual(kept);

  // Another program, which may do it again and again.
  put(uno, '{}');
  // The text is no longer the one last written, so it must be loaded first. As the file was known
  // before, its copy is then called `unread` and not `corrupt`.
  expect(await files.save(request(ours))).toMatchObject({ unread: [uno] });
  await files.load([uno, dos]);
  expect(await files.save(request(ours))).toEqual({ ok: true });
  expect(beside()).toEqual({ ...kept, [`loops.json.unread-${now}`]: '{}' });
});

test('what another program has written is loaded before it is replaced', async () => {
  let meanwhile = () => {};
  // The flush of the new file comes before the rename, so `meanwhile` strikes after the first
  // check of the old file and before the second.
  const files = open({ see: ({ name, path }) => name === 'fsync' && path.includes('loops.json') && meanwhile() });
  await files.save(request([loop('a')]));

  put(null, JSON.stringify([loop('a'), loop('theirs')]));
  expect(await files.save(request([loop('b')]))).toEqual({ ...NOT_SAVED, unread: [null] });
  expect(await files.load([uno, dos])).toHaveLength(2);

  // In the very moment of the write.
  meanwhile = () => put(null, LOOPS);
  expect(await files.save(request([loop('b')]))).toMatchObject({ unread: [null] });
  expect(idsIn(null)).toEqual(['mine']);
  meanwhile = () => {};

  await files.load([uno, dos]);
  // As after a copy of the same file.
  fs.utimesSync(fileOf(null), 1, 1);
  // The stamp differs but the text is the one that was loaded, so the save goes ahead.
  expect(await files.save(request([loop('b')]))).toEqual({ ok: true });
  expect(fs.readdirSync(join(world.root, '.zuv'))).toEqual(['loops.json']);
});

test('a workspace that shares a file with another scope has its loops once', async () => {
  const link = join(world.folder, 'link');
  fs.symlinkSync(uno, link);
  const folders = [world.root, uno, link, `${uno}/`];
  const loops = [loop('a'), loop('b', world.root), loop('c', uno), loop('d', link)];
  expect(await open().save(request(loops, folders))).toEqual({ ok: true });
  // Two files hold the four loops, `a` and `b` in one, `c` and `d` in the other. Each loop keeps
  // the name of the folder it was saved under.
  expect(await open().load(folders)).toEqual(loops);
});

test('no folder is made anew: neither that of a deleted workspace nor the data root', async () => {
  const files = open();
  const lost = join(world.root, 'lost');
  // A folder that is gone does not make the save fail. It is named in `away`, so the page can tell
  // that its loop was not stored.
  expect(await files.save(request([loop('a', lost)], [lost]))).toEqual({ ok: true, away: [lost] });
  expect(fs.existsSync(lost)).toBe(false);

  const outside = join(world.folder, 'outside');
  fs.mkdirSync(outside);
  fs.renameSync(world.root, `${world.root}-away`);
  fs.mkdirSync(world.root);
  // The empty folder now at the root's path does not carry this id, so it must not be taken for
  // the data root.
  dataRoot.rootId = 'its-id';
  expect(await files.load([outside])).toEqual([]);
  expect(await files.save(request([loop('b'), loop('c', outside)]))).toMatchObject(NOT_SAVED);
  expect(fs.readdirSync(world.root)).toEqual([]);
  expect(idsIn(outside)).toEqual(['c']);
});

test('a write that fails is told and made up for, unless there was nothing to write', async () => {
  let refused = '';
  const files = open({
    see({ name, path }) {
      // The check for an empty `refused` is needed, since every path starts with an empty text.
      if (refused && path.startsWith(refused) && ['mkdir', 'open'].includes(name)) throw systemError('EROFS');
    },
  });
  await files.load([uno, dos]);
  refused = uno;
  // `uno` cannot be written either, but it has no loops and no known file, so nothing is lost and
  // the failure is not told.
  expect(await files.save(request([loop('b', dos)]))).toEqual({ ok: true });
  const loops = [loop('a', uno), loop('c', dos)];
  expect(await files.save(request(loops))).toMatchObject(NOT_SAVED);
  expect(idsIn(dos)).toEqual(['c']);
  refused = '';
  // The same request again: `dos` already holds its text, and only `uno` is written.
  expect(await files.save(request(loops))).toEqual({ ok: true });
  expect(idsIn(uno)).toEqual(['a']);
});

test('in web mode a link cannot lead a save elsewhere, and what follows waits', async () => {
  const link = join(world.folder, 'link');
  fs.symlinkSync(uno, link);
  const files = open({ modes: { ZUV_WEB_MODE: true } });
  expect(await files.save(request([loop('a'), loop('b', dos)], [dos]))).toEqual({ ok: true });
  expect(await files.save(request([loop('c', dos)], [link, dos]))).toMatchObject(NOT_SAVED);
  expect(fs.readdirSync(uno)).toEqual([]);
  // The data root comes first and was emptied. The link then failed and ended the pass, so `dos`
  // still holds `b` and not `c`.
  expect([null, dos].map(idsIn)).toEqual([[], ['b']]);
});

test('two applications on one data root, a workspace that joins and a damaged file lose no loop', async () => {
  const folders = [uno];
  const page = async () => {
    const { load, save } = open();
    return openLoops({ folders, api: { loopsLoad: load, loopsSave: save } });
  };
  put(uno, 'damaged');
  put(dos, LOOPS);
  const [one, other] = [await page(), await page()];
  one.list.createLoop({ name: 'one' });
  other.list.createLoop({ name: 'other' });
  // Both pages share this array, so the workspace joins after they have loaded, and its file is
  // one that neither has read.
  folders.push(dos);
  await one.list.saveLoops();
  one.list.createLoop({ name: 'in dos', folder: dos });
  one.list.createLoop({ name: 'in uno', folder: uno });
  expect(await one.list.saveLoops()).toEqual({ ok: true });
  await other.list.saveLoops();

  // `Docs` is the name of the loop that lay in `dos` from the start.
  expect((await page()).LOOPS.map(({ name }) => name).sort()).toEqual(['Docs', 'in dos', 'in uno', 'one', 'other']);
});
