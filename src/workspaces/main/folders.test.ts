/*
 * Drives the folder handlers through their channels, on real files in a temporary world, to pin
 * down when a workspace's folder counts as found, renamed, replaced or missing. What links the
 * steps is the memory file in the profile, which maps paths to inode numbers and times of birth. A
 * restart is played by registering the handlers on a new context over the same world. Later tests
 * cover the picker and the folders that the application makes itself.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { setDesk } from '../../../test/desk.ts';
import { systemError, watchedFs } from '../../../test/faults.ts';
import { put } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { createWorld, type World } from '../../../test/world.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { waits } from '../waits.ts';
import { registerFolders } from './folders.ts';
import { dataRoot } from './root.ts';

/**
 * Passing the world of an earlier call keeps its files but loses what the handlers held in
 * variables, as a restart does.
 */
function start(options?: Parameters<typeof testContext>[0]) {
  const context = testContext(options);
  registerFolders(context);
  const { world } = context;
  const at = (name: string) => join(world.root, name);
  const resolve = (name: string) => context.invoke('ws:resolve', at(name));
  return { context, world, at, resolve, memory: join(world.profile, 'folder-inodes.json') };
}

// The search for a renamed folder reads just the parent of the missing path, which is why a move
// into a sibling folder is not followed.
test('a folder renamed in place is found again after a restart; one moved elsewhere is missing', async () => {
  const { world, at, resolve } = start();
  // The dead link sits among the siblings that the search looks at, and its failing stat must not
  // end the search.
  put(world.root, { 'old/a': '', 'other/b': '', 'a dead link': '-> nowhere' });
  expect(await resolve('old')).toEqual({ ok: true, folder: at('old') });
  fs.renameSync(at('old'), at('new'));

  const next = start({ world });
  expect(await next.resolve('old')).toEqual({ ok: true, folder: at('new'), renamed: true });
  // The old path has given way to the new one; keeping both would make the folder look like some
  // other workspace's.
  expect(Object.keys(JSON.parse(fs.readFileSync(next.memory, 'utf8')))).toEqual([at('new')]);
  fs.renameSync(at('new'), at('other/new'));
  expect(await next.resolve('new')).toEqual({ ok: false, folder: at('new') });
  // A workspace without a folder is fine and never reaches the disk.
  expect(await next.context.invoke('ws:resolve', '')).toEqual({ ok: true, folder: '' });
});

/** As a start does, which waits for the page first. */
async function startWith(world: World, from = '') {
  const context = testContext({ world });
  useRoot(context);
  dataRoot.zuvRootMovedFrom = from;
  registerFolders(context);
  return context;
}

// No test here resolves a folder before the rename, so the memory can come from nothing but the
// look that follows the loading of the page. When the root moves too, the stored paths have to be
// rebased onto the new root before they can match.
test.each(['stays', 'moves too', 'has moved before'])(
  'a folder that is renamed between two starts is found again, although it was never opened; the data root %s',
  async (how) => {
    const world = createWorld();
    const [before, root] = [world.root, how === 'stays' ? world.root : join(world.home, 'Moved')];
    setDesk(world, { uno: [], dos: [] });
    await startWith(world);
    const memory = join(world.profile, 'folder-inodes.json');
    // The note is written in the background, and renaming before it exists would leave nothing to
    // recognise the folder by.
    await expect.poll(() => fs.existsSync(memory)).toBe(true);
    if (root !== before) fs.renameSync(before, root);
    const after = { ...world, root };
    if (how === 'has moved before') {
      setDesk(after, { uno: [], dos: [] });
      await startWith(after, before);
      await expect.poll(() => fs.readFileSync(memory, 'utf8')).toContain(join(root, 'dos'));
    }
    fs.renameSync(join(root, 'dos'), join(root, 'tres'));
    // After an earlier move the memory was already saved with the new paths, so this start is told
    // of no move and must still find the folder.
    const next = await startWith(after, how === 'moves too' ? before : '');
    const answer = await next.invoke('ws:resolve', join(root, 'dos'));
    expect(answer).toEqual({ ok: true, folder: join(root, 'tres'), renamed: true });
  },
);

test('a start looks at one folder only of a drive that does not answer', async () => {
  // A promise that never settles stands for the drive.
  const stat = vi.fn(() => new Promise(() => {}));
  const silent = { ...fs, promises: { ...fs.promises, stat } } as unknown as FileSystem;
  const context = testContext({ services: { fs: silent } });
  setDesk(context.world, { uno: [], dos: [] });
  useRoot(context);
  registerFolders(context);
  await expect.poll(() => stat).toHaveBeenCalled();
  // The first wait runs out and ends the round; the second shows that no look at the other folder
  // follows.
  for (const _look of [1, 2]) await context.clock.advance(waits.newcomerLook);
  expect(stat).toHaveBeenCalledOnce();
});

// Each row builds the memory from the real identity of the folder "near", then asks for the
// missing "gone". A bare number has no time of birth and matches on the inode alone. A full entry
// must match in both, so a birth 5000 ms earlier is another folder. A full entry under "near"
// itself marks it as some other workspace's, whereas a bare number that differs there is out of
// date and does not.
test.each<[string, (ino: number, birth: number) => object, boolean]>([
  ['a bare number of an older version', (ino) => ({ gone: ino }), true],
  ['the number, reused by a younger folder', (ino, birth) => ({ gone: { ino, birth: birth - 5000 } }), false],
  ['a folder known under its own path', (ino, birth) => ({ gone: ino, near: { ino, birth } }), false],
  ['a path that was once another folder’s', (ino, birth) => ({ gone: { ino, birth }, near: ino + 1 }), true],
])('following a missing folder by %s', async (_, entries, followed) => {
  const { world, at, resolve, memory } = start();
  put(world.root, { 'near/a': '' });
  const { ino, birthtimeMs } = fs.statSync(at('near'));
  const stored = Object.entries(entries(ino, birthtimeMs)).map(([name, entry]) => [at(name), entry]);
  fs.writeFileSync(memory, JSON.stringify(Object.fromEntries(stored)));
  expect(await resolve('gone')).toMatchObject({ ok: followed, folder: at(followed ? 'near' : 'gone') });
});

// Both orders are run because each question can change the memory that the next one reads.
test.each([
  ['a', 'b'],
  ['b', 'a'],
])('a folder that takes the name of another is neither’s until it is picked (asked %s, %s)', async (...order) => {
  const { context, world, at, resolve } = start();
  put(world.root, { 'a/x': '', 'b/y': '' });
  for (const name of order) await resolve(name);
  fs.rmSync(at('a'), { recursive: true });
  fs.renameSync(at('b'), at('a'));
  // The folder at a carries the identity known for b, which has left its path, so a is refused.
  // The search for b finds it at a, but a is a path already known with its birth, so b is refused
  // too.
  for (const name of order) expect(await resolve(name)).toEqual({ ok: false, folder: at(name) });

  context.shell.dialogs.pickFolder.mockResolvedValue(at('a'));
  // Picked for b, which the page refuses while a workspace has that path.
  await context.invoke('ws:pick-folder');
  // A pick counts for one question. Asking about b uses it up, and a is then judged without it.
  expect([await resolve('b'), await resolve('a')]).toMatchObject([{ ok: false }, { ok: false }]);

  // Asked about a first this time, the pick is accepted and its identity recorded, so the last
  // question succeeds without a pick.
  await context.invoke('ws:pick-folder');
  expect([await resolve('a'), await resolve('b')]).toMatchObject([{ ok: true }, { ok: false }]);
  expect(await resolve('a')).toMatchObject({ ok: true });
});

// Unlike the swap above, the new folder's identity is known under no other path, so it is taken as
// a fresh start and not as an intruder.
test('a fresh folder in the old one’s place is the workspace’s; a file is not', async () => {
  const { world, at, resolve } = start();
  put(world.root, { 'app/x': '', note: '' });
  await resolve('app');
  fs.renameSync(at('app'), at('app.old'));
  fs.mkdirSync(at('app'));
  expect(await resolve('app')).toEqual({ ok: true, folder: at('app') });
  expect(await resolve('note')).toMatchObject({ ok: false });
});

// The broken JSON reads as an empty memory, and the failed save leaves the identity in the
// variable. The second question therefore finds nothing new, and one write is tried in all.
test('a damaged memory and a full disk lock nobody out, and a known folder costs no write', async () => {
  let writes = 0;
  const full = watchedFs(({ name }) => {
    if (name === 'writeFile' && ++writes) throw systemError('ENOSPC');
  });
  const { world, resolve, memory } = start({ services: { fs: full } });
  put(world.root, { 'app/a': '' });
  fs.writeFileSync(memory, '{"/x":');
  expect([await resolve('app'), await resolve('app')]).toMatchObject([{ ok: true }, { ok: true }]);
  expect(writes).toBe(1);
});

// A dialog that gives no path answers null.
test('the picker starts where it is told and answers the folder with its name', async () => {
  const { context } = start();
  expect(await context.invoke('ws:pick-folder')).toBeNull();
  context.shell.dialogs.pickFolder.mockResolvedValue('/data/Mi web');
  expect(await context.invoke('ws:pick-folder', '/data')).toEqual({ path: '/data/Mi web', name: 'Mi web' });
  expect(context.shell.dialogs.pickFolder).toHaveBeenLastCalledWith(expect.objectContaining({ defaultPath: '/data' }));
});

test('the picker of a workspace names the data root, where alone it may lie, and any other goes everywhere', async () => {
  const { context, world } = start();
  useRoot(context);
  const { pickFolder } = context.shell.dialogs;
  await context.invoke('ws:pick-folder', world.home, { title: 'Dónde', forWorkspace: true });
  const within = { folder: world.root, reason: expect.stringContaining(world.root) };
  expect(pickFolder).toHaveBeenLastCalledWith(expect.objectContaining({ title: 'Dónde', within }));
  await context.invoke('ws:pick-folder', world.home, { title: 'Dónde' });
  // Without forWorkspace the key is left out altogether, not set to undefined.
  expect(pickFolder.mock.lastCall?.[0]).not.toHaveProperty('within');
});

// Numbers 1 to 4 are each taken: by contents, by a file, by a link and by an unfinished deletion.
// The first call makes number 5, and the second gets the same one back because it is still empty.
test('a workspace that nobody has picked a folder for gets one under the first free name, and a start cut short costs none', () => {
  let isFull = false;
  const disk = watchedFs(({ name }) => {
    if (isFull && name === 'mkdir') throw systemError('ENOSPC');
  });
  const context = testContext({ services: { fs: disk } });
  useRoot(context);
  registerFolders(context);
  const { root, home, profile } = context.world;
  put(root, { 'Workspace 1/mine': 'x', 'Workspace 2': 'a file', 'Workspace 3': `-> ${home}` });
  // The next start still has to delete the chats of a workspace that lay there.
  const deleted = { [join(root, 'Workspace 4')]: { movida: true, completar: true } };
  put(profile, { 'ws-purgas-motor.json': JSON.stringify(deleted) });
  const own = { path: join(root, 'Workspace 5'), name: 'Workspace 5' };
  expect([context.call('ws:own-folder'), context.call('ws:own-folder')]).toEqual([own, own]);
  put(own.path, { 'work.txt': 'x' });
  // With work in number 5 the next call has to make number 6, and the full disk turns that into
  // null.
  isFull = true;
  expect(context.call('ws:own-folder')).toBeNull();
});
