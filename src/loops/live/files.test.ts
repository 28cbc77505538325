/*
 * Puts the list to work over real folders on disk and checks which loops stand in LOOPS and in the
 * files afterwards. put() writes records, a page is opened over createLoopFiles(), and inFile()
 * reads back what was written without asking the page. Workspaces change through the folders array
 * that the page was given, while directories are moved or copied separately, so each test chooses
 * which of the two the page meets first. A tick, load() or saveLoops() then makes it look. Pages
 * opened in the same test meet through the files.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { fileOf, openLoopFolders, putLoops } from '../../../test/loop-folders.ts';
import { openLoops, storedLoop } from '../../../test/loops.ts';
import type { World } from '../../../test/world.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import { createLoopFiles } from '../main/files.ts';
import type { Loop, StoredLoop } from '../records.ts';

let world: World;
let uno: string;
let dos: string;

beforeEach(() => {
  ({ world, uno, dos } = openLoopFolders());
});

/**
 * A null scope stands for the file of the data root. Name and folder come before the spread, so a
 * record may override them: { id: 'a' } is named a, { id: 'a', name: 'copy' } is named copy.
 */
function put(scope: string | null, ...loops: Partial<Loop>[]): void {
  const stored = loops.map((loop) => storedLoop({ name: loop.id, folder: scope, ...loop }));
  putLoops(scope, JSON.stringify(stored));
}

const inFile = (scope: string | null): StoredLoop[] => JSON.parse(fs.readFileSync(fileOf(scope), 'utf8'));
const namesIn = (scope: string | null) => inFile(scope).map(({ name }) => name);

/** A page over the real files. */
async function open(folders = [uno]) {
  const files = createLoopFiles(testContext({ world }));
  /** What the bridge refuses: the answer of a load, or a whole save. */
  const refuses = { load: false, save: false };
  const opened = await openLoops({
    folders,
    api: {
      async loopsLoad(asked) {
        // Read before the refusal, so that the file side has done its part while the page gets no
        // answer. A refused save never reaches the files.
        const told = await files.load(asked);
        if (refuses.load) throw new Error('away');
        return told;
      },
      loopsSave: async (request) => (refuses.save ? Promise.reject(new Error('away')) : files.save(request)),
    },
  });
  return {
    ...opened,
    refuses,
    names: () => opened.LOOPS.map(({ name }) => name),
    saved: () => opened.list.saveLoops(),
  };
}

test('what an agent makes before the files were read is saved along with what they hold', async () => {
  put(null, { id: 'a' });
  put(uno, { id: 'b' });
  const files = createLoopFiles(testContext({ world }));
  let isAway = true;
  const { list, clock, loopTick, LOOPS } = await openLoops({
    folders: [uno],
    api: {
      loopsLoad: async (asked) => (isAway ? Promise.reject(new Error('away')) : files.load(asked)),
      loopsSave: files.save,
    },
  });
  list.createLoop({ name: 'new', task: 'x' });
  // The folders are still unread, so the save begins with a load. That is refused, no list is
  // sent, and both files stay as they were.
  expect(await list.saveLoops()).toMatchObject({ ok: false });
  expect([namesIn(null), namesIn(uno)]).toEqual([['a'], ['b']]);

  isAway = false;
  await clock.advance(HOUR);
  loopTick();
  await list.load();
  expect(LOOPS.map(({ name }) => name)).toEqual(['a', 'b', 'new']);
  expect([namesIn(null), namesIn(uno)]).toEqual([['a', 'new'], ['b']]);
});

test('the loops of a workspace that joins are brought in before anything is written there', async () => {
  put(uno, { id: 'a' });
  put(dos, { id: 'b' });
  const folders = [uno];
  const { list, loopTick, names, saved } = await open(folders);
  folders.push(dos);
  loopTick();
  await list.load();
  expect(names()).toEqual(['a', 'b']);

  // With no workspace left, the folders to save to come from merge.scopes() alone. The loop made
  // for dos must still reach its file, and uno must keep its own.
  folders.splice(0);
  list.createLoop({ name: 'c', task: 'x', folder: dos });
  await saved();
  expect([names(), namesIn(uno), namesIn(dos)]).toEqual([['a', 'b', 'c'], ['a'], ['b', 'c']]);
});

test('loops go with the folder of their workspace, each once', async () => {
  put(uno, { id: 'a' }, { id: 'b' }, { id: 'c' });
  const folders = [uno];
  const { LOOPS, list, loopTick, names, refuses, saved } = await open(folders);
  const restore = list.deleteLoops([LOOPS[0] as Loop]);
  await saved();
  refuses.save = true;
  // This deletion stays in the page, as its save is refused. The file that moves along still holds
  // b and must not bring it back.
  list.deleteLoops([LOOPS[0] as Loop]);
  await saved();
  refuses.save = false;

  const moved = join(world.root, 'moved');
  fs.renameSync(uno, moved);
  folders[0] = moved;
  loopTick();
  await saved();
  expect([names(), namesIn(moved)]).toEqual([['c'], ['c']]);

  restore();
  await saved();
  expect([LOOPS.map(({ folder }) => folder), namesIn(moved)]).toEqual([
    [moved, moved],
    ['a', 'c'],
  ]);
  expect(fs.existsSync(uno)).toBe(false);
});

test('a folder that is renamed while its file is read brings no loop twice, and no deleted one', async () => {
  put(uno, { id: 'a' }, { id: 'b' });
  const folders = [uno];
  const files = createLoopFiles(testContext({ world }));
  let meanwhile = () => {};
  const { LOOPS, list, loopTick } = await openLoops({
    folders,
    api: {
      async loopsLoad(asked) {
        const told = await files.load(asked);
        meanwhile();
        return told;
      },
      loopsSave: files.save,
    },
  });
  list.deleteLoops([LOOPS[1] as Loop]);
  meanwhile = () => {
    folders[0] = join(world.root, 'moved');
    if (fs.existsSync(uno)) fs.renameSync(uno, folders[0]);
    loopTick();
  };
  await list.load();
  await list.saveLoops();
  expect([LOOPS.map(({ id }) => id), namesIn(folders[0] as string)]).toEqual([['a'], ['a']]);
});

test('a folder that is renamed while its file is written leaves nothing behind that a copy in its place would lose', async () => {
  put(uno, { id: 'a' });
  const folders = [uno];
  const files = createLoopFiles(testContext({ world }));
  const moved = join(world.root, 'moved');
  const { list, loopTick } = await openLoops({
    folders,
    api: {
      loopsLoad: files.load,
      async loopsSave(request) {
        // The write goes to the old path and the rename follows before the answer, so the page
        // learns of the move in the middle of its save.
        const answer = await files.save(request);
        if (!fs.existsSync(moved)) fs.renameSync(uno, moved);
        folders[0] = moved;
        loopTick();
        return answer;
      },
    },
  });
  await list.saveLoops();
  expect(await list.saveLoops()).toEqual({ ok: true });

  fs.cpSync(moved, uno, { recursive: true });
  folders.push(uno);
  await list.load();
  await list.saveLoops();
  expect([namesIn(moved), namesIn(uno)]).toEqual([['a'], ['a']]);
});

test('a workspace that joins while the others are read keeps its loops', async () => {
  // One without an id makes the load end in a save.
  put(uno, { id: '', name: 'a' });
  put(dos, { id: 'b' });
  const folders = [uno];
  const files = createLoopFiles(testContext({ world }));
  // The page before this one had it open, so that its file may be replaced.
  await files.load([dos]);
  const { LOOPS } = await openLoops({
    folders,
    api: {
      async loopsLoad(asked) {
        const told = await files.load(asked);
        // dos joins after asked was fixed, so this answer says nothing of it. load() finds it
        // unread and runs again before the save that the missing id calls for. Without that second
        // round the save would know nothing of b.
        folders[1] = dos;
        return told;
      },
      loopsSave: files.save,
    },
  });
  expect([LOOPS.map(({ name }) => name), namesIn(uno), namesIn(dos)]).toEqual([['a', 'b'], ['a'], ['b']]);
});

test('what changes while a folder is away is not taken back when it is found again', async () => {
  put(uno, { id: 'a' });
  const folders = [uno];
  const { LOOPS, list, saved } = await open(folders);
  const moved = join(world.root, 'moved');
  // The page goes on naming uno while the disk no longer has it, so the edits below have no file
  // to go to. The new place becomes known when folders[0] is set.
  fs.renameSync(uno, moved);
  list.editLoop(LOOPS[0] as Loop, { task: 'ours' });
  list.switchLoop(LOOPS[0] as Loop, false);
  await saved();
  folders[0] = moved;
  await saved();
  expect([LOOPS, inFile(moved)]).toMatchObject([
    [{ task: 'ours', enabled: false }],
    [{ task: 'ours', enabled: false }],
  ]);
});

test('a loop that is deleted while its folder is away stays deleted', async () => {
  put(uno, { id: 'a' });
  const { LOOPS, list, saved } = await open();
  fs.renameSync(uno, `${uno}-away`);
  list.deleteLoops([LOOPS[0] as Loop]);
  await saved();
  fs.renameSync(`${uno}-away`, uno);
  // flush() also sends an unchanged list when the last save passed over a folder that was away. It
  // returns nothing to wait for, hence the poll.
  list.flush();
  await expect.poll(() => namesIn(uno)).toEqual([]);
});

test('the copy of a folder has loops of its own; a folder that comes back elsewhere has its old ones', async () => {
  put(uno, { id: 'a' });
  const folders = [uno];
  const { LOOPS, list } = await open(folders);
  fs.cpSync(uno, dos, { recursive: true });
  folders.push(dos);
  await list.load();
  const [a, copy] = LOOPS as [Loop, Loop];
  expect([a.id, copy.id === a.id, LOOPS.length]).toEqual(['a', false, 2]);
  expect([inFile(uno), inFile(dos)]).toMatchObject([[{ id: 'a' }], [{ id: copy.id, name: 'a' }]]);

  const moved = join(world.root, 'moved');
  fs.renameSync(uno, moved);
  // Unlike in a rename, the old entry is emptied and moved comes in as a new one. Still no third
  // loop may appear: the first one changes its folder and keeps its position.
  folders[0] = '';
  folders.push(moved);
  await list.load();
  expect(LOOPS.map(({ folder }) => folder)).toEqual([moved, dos]);
});

test('a copy of a folder that no workspace uses any more leaves the loops of that folder in their file', async () => {
  put(uno, { id: 'a' });
  const folders = [uno];
  const { LOOPS, list, saved } = await open(folders);
  fs.cpSync(uno, dos, { recursive: true });
  // In one step uno loses its workspace and dos, holding the same id, gains one. That resembles a
  // move, but uno is still on disk, so its file must keep a.
  folders.splice(0, 1, '', dos);
  await list.load();
  await saved();
  expect([namesIn(uno), namesIn(dos)]).toEqual([['a'], ['a']]);
  folders.push(uno);
  await list.load();
  expect(LOOPS.map(({ folder }) => folder).sort()).toEqual([dos, uno]);
});

test('a copied folder takes none of the loops from the file of the first one, whatever was made there since', async () => {
  put(uno, { id: 'a' }, { id: 'b' });
  const folders = [uno];
  const { list, saved } = await open(folders);
  fs.cpSync(uno, dos, { recursive: true });
  // Made after the copy, so c is in the file of uno alone. It must neither turn up in dos nor
  // vanish from uno.
  list.createLoop({ name: 'c', folder: uno });
  await saved();
  folders.splice(0, 1, '', dos);
  await list.load();
  await saved();
  expect([namesIn(uno), namesIn(dos)]).toEqual([
    ['a', 'b', 'c'],
    ['a', 'b'],
  ]);
});

test('a loop that was copied inside its file becomes one of its own', async () => {
  put(uno, { id: 'a' }, { id: 'a', name: 'copy' });
  const { names, saved } = await open();
  await saved();
  expect([names(), namesIn(uno), new Set(inFile(uno).map(({ id }) => id)).size]).toEqual([
    ['a', 'copy'],
    ['a', 'copy'],
    2,
  ]);
});

test('two computers on one data root keep the loops of both', async () => {
  put(null, { id: 'a' }, { id: 'b' });
  const [here, there] = [await open(), await open()];
  const [a, b] = there.LOOPS as [Loop, Loop];
  there.list.editLoop(b, { task: 'theirs' });
  there.list.createLoop({ name: 'c', task: 'x' });
  await there.saved();

  here.list.editLoop(here.LOOPS[0] as Loop, { task: 'ours' });
  here.list.createLoop({ name: 'd', task: 'x' });
  // This page has not loaded since the other one saved: it holds the old b and no c. Its save must
  // succeed all the same and leave both as the other page wrote them.
  expect(await here.saved()).toEqual({ ok: true });
  expect(inFile(null).map(({ name, task }) => [name, task])).toEqual([
    ['a', 'ours'],
    ['b', 'theirs'],
    ['d', 'x'],
    ['c', 'x'],
  ]);

  there.list.deleteLoops([a]);
  await there.saved();
  expect(namesIn(null).sort()).toEqual(['b', 'c', 'd']);
});

test('a load whose answer gets lost costs no loop of another computer', async () => {
  const [here, there] = [await open(), await open()];
  there.list.createLoop({ name: 'theirs' });
  await there.saved();
  // The load that fails has already read the file, theirs included. The page then forgets what it
  // counted as read, so the second save starts with a fresh load and theirs is known before
  // anything is written.
  here.refuses.load = true;
  here.list.createLoop({ name: 'ours' });
  expect(await here.saved()).toMatchObject({ ok: false });
  here.refuses.load = false;
  expect(await here.saved()).toEqual({ ok: true });
  expect(namesIn(null).sort()).toEqual(['ours', 'theirs']);
});

test.each([false, true])('an edit there outlasts a pass here (still running: %j)', async (isRunning) => {
  put(null, { id: 'a', intervalMin: 10 });
  const [here, there] = [await open(), await open()];
  const [ours, theirs] = [here.LOOPS[0], there.LOOPS[0]] as [Loop, Loop];
  there.list.editLoop(theirs, { task: 'theirs', intervalMin: 20 });
  await there.saved();

  // Both pages have moved intervalMin away from 10, to 20 there and 15 here, and the value of this
  // page wins. The task changed only there, so it comes over. During a pass it waits, and the old
  // task stays until _running is false and a tick has followed.
  Object.assign(ours, { _running: isRunning, lastResult: 'done', intervalMin: 15 });
  await here.saved();
  expect(ours).toMatchObject({ task: isRunning ? 'Revisa los documentos' : 'theirs', lastResult: 'done' });
  ours._running = false;
  here.loopTick();
  await here.saved();
  expect(inFile(null)).toMatchObject([{ task: 'theirs', intervalMin: 15, lastResult: 'done' }]);

  // A file that is replaced gets another inode. The same ino after three loads in turn shows that
  // the pages agree and do not answer each other with new files.
  const { ino } = fs.statSync(fileOf(null));
  for (const { list } of [there, here, there]) await list.load();
  expect([theirs, fs.statSync(fileOf(null)).ino]).toMatchObject([{ intervalMin: 15, lastResult: 'done' }, ino]);
});

test('a loop that is switched off there ends its pass here', async () => {
  put(null, { id: 'a' });
  const [here, there] = [await open(), await open()];
  const [ours, theirs] = [here.LOOPS[0], there.LOOPS[0]] as [Loop, Loop];
  const pass = here.passes.runLoop(ours);
  await here.clock.advance(0);
  there.list.switchLoop(theirs, false);
  await there.saved();
  await here.saved();
  expect([ours.enabled, here.aborted]).toEqual([false, expect.arrayContaining([expect.stringMatching(/_plan$/)])]);
  await here.asked[0]?.answer('');
  await pass;
  expect(ours).toMatchObject({ _running: false, lastResult: '' });
});

test('a save that fails is tried again, more and more rarely, and told once', async () => {
  const { list, clock, loopTick, refuses, saved, toasts } = await open();
  refuses.save = true;
  list.createLoop({ name: 'a', task: 'x' });
  await saved();
  expect(toasts).toEqual([]);
  // An hour of ticks, with pauses that double up to 15 minutes, brings further failures. The
  // second in a row gives the notice, and isTold holds back the rest until a save succeeds.
  for (let minutes = 0; minutes < 60; minutes++) {
    loopTick();
    await clock.advance(MINUTE);
  }
  expect(toasts).toEqual(['⚠ No he podido guardar los bucles — lo volveré a intentar']);

  refuses.save = false;
  await clock.advance(HOUR);
  loopTick();
  await list.load();
  expect(namesIn(null)).toEqual(['a']);
});

test('a page that ends sends its list at once, and once', async () => {
  const { list, clock, saves } = await openLoops();
  list.createLoop({ name: 'a' });
  list.createLoop({ name: 'b' });
  list.flush();
  list.flush();
  // Looked at before any await, because a page that ends may get no further turn. The first
  // flush() clears isDirty, so the second finds nothing to send.
  expect(saves.map(({ loops }) => loops.length)).toEqual([2]);
  await clock.advance(0);
  expect(saves).toHaveLength(1);
});
