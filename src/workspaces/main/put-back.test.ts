import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { put } from '../../../test/files.ts';
import { createWorld } from '../../../test/world.ts';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { sealEnvelope } from '../../base/main/two-copy-envelope.ts';
import { adoptChosen, clearConvMove, createKnown, dataRoot, type RootPorts, resolveDataRoot } from './index.ts';
import { lostRoot } from './lost.ts';
import { registerRoot } from './root-channels.ts';

const ports = { ensureGlobalSkills() {}, rebasa: () => ({ ok: true }) } as Partial<RootPorts> as RootPorts;

/** Starts the application, and answers whether what is unfinished goes on by itself. */
async function start(world = createWorld(), see: (operation: FileOperation) => void = () => {}) {
  const context = testContext({ world, services: { fs: watchedFs(see) } });
  const counted = () => attempt(() => fs.readFileSync(join(world.profile, 'zuv-root-uses.json'), 'utf8'));
  const before = counted();
  await resolveDataRoot(context, ports, {});
  const known = createKnown(context);
  registerRoot({ ...context, known }, ports);
  known.meet([]);
  if (dataRoot.rootId) await vi.waitFor(() => expect(counted()).not.toBe(before));
  return { ...context, known, goesOn: known.isRootKnown(), quit: () => context.shell.emit('will-quit') };
}

test('what was unfinished in a backup waits when that has taken the place of the data root, and else it goes on', async () => {
  const first = await start();
  const { root, folder } = first.world;
  const backup = join(folder, 'backup');
  put(root, { '.zuv/conversations.json': '[]' });
  fs.cpSync(root, backup, { recursive: true });
  await first.quit();
  // A crash is no restore.
  expect([(await start(first.world)).goesOn, (await start(first.world)).goesOn]).toEqual([true, true]);

  fs.rmSync(root, { recursive: true });
  fs.cpSync(backup, root, { recursive: true });
  expect((await start(first.world)).goesOn).toBe(false);
  expect((await start(first.world)).goesOn).toBe(false);
});

test('what was unfinished in a backup waits, too, while the profile has no room to note it', async () => {
  const first = await start();
  const { root, folder } = first.world;
  put(root, { '.zuv/conversations.json': '[]' });
  fs.cpSync(root, join(folder, 'backup'), { recursive: true });
  await first.quit();
  fs.rmSync(root, { recursive: true });
  fs.cpSync(join(folder, 'backup'), root, { recursive: true });
  // What he answers in such a run counts for that run alone.
  for (const run of [1, 2]) {
    let isFull = true;
    const { goesOn, known, quit } = await start(first.world, ({ name, path }) => {
      if (isFull && name === 'writeFile' && path.includes('known-workspaces')) throw systemError('ENOSPC');
    });
    expect([run, goesOn]).toEqual([run, false]);
    isFull = false;
    known.decide([''], true);
    await quit();
  }
  expect((await start(first.world)).goesOn).toBe(false);
});

test('a data root on a drive that does not answer holds up no quit', async () => {
  let isStuck = false;
  const { world, clock, quit } = await start(undefined, (operation) => {
    if (isStuck && operation.path.includes('uses-')) operation.until = new Promise(() => {});
  });
  put(world.root, { '.zuv/conversations.json': '[]' });
  const ended = vi.fn();
  isStuck = true;
  void quit().then(ended);
  await clock.advance(10_000);
  expect(ended).toHaveBeenCalled();
});

test.each([
  ['has emptied its count', ''],
  ['has left zeros in it', '\0\0'],
])('what was unfinished goes on after a power cut that %s', async (_, left) => {
  const { world, quit } = await start();
  await quit();
  const data = join(world.root, '.zuv');
  const counters = fs.readdirSync(data).filter((name) => name.startsWith('uses-'));
  expect(counters).toHaveLength(1);
  put(data, { 'conversations.json': '[]', [String(counters)]: left });
  expect((await start(world)).goesOn).toBe(true);
});

test('what was unfinished goes on in an empty folder that has taken the place of a lost data root', async () => {
  const { world, quit } = await start();
  await quit();
  const id = dataRoot.rootId;
  fs.rmSync(world.root, { recursive: true });
  put(world.root, { '.zuv/root-id': id });
  expect((await start(world)).goesOn).toBe(true);
});

test('it goes on there, too, when the first run was killed before it had counted itself', async () => {
  const { world, quit } = await start();
  await quit();
  fs.rmSync(world.root, { recursive: true });
  const context = testContext({ world });
  const chosen = join(world.home, 'Documents/Otra');
  expect(adoptChosen(context, ports, chosen, lostRoot(context))).toBe(chosen);
  put(chosen, { '.zuv/conversations.json': '[]' });
  expect((await start(world)).goesOn).toBe(true);
});

/** A data root has moved, and a backup from before that stands in its place, or beside it under another name. */
async function restoredFromBeforeMove(name: string) {
  const { world, quit } = await start();
  const { root, home, folder } = world;
  const [backup, moved] = [join(folder, 'backup'), join(home, 'Documents/Nuevo')];
  const keys = { workspaces: JSON.stringify([{ id: 'uno', folder: join(root, 'uno') }]) };
  put(root, {
    '.zuv/conversations.json': '[]',
    '.zuv/ui-keys.json': String(sealEnvelope(3, { keys, docId: 'layout' })),
    'uno/.zuv/loops.json': JSON.stringify([{ gate: `cd '${root}/uno' && make` }]),
  });
  fs.cpSync(root, backup, { recursive: true });
  await quit();
  fs.renameSync(root, moved);
  const next = await start(world);
  await next.call('zuv:root-rebased');
  clearConvMove(next);
  await next.quit();

  fs.rmSync(moved, { recursive: true });
  const place = join(home, 'Documents', name);
  fs.cpSync(backup, place, { recursive: true });
  put(world.profile, { 'zuv-root': place });
  return { world, root, moved, place, loops: () => fs.readFileSync(join(place, 'uno/.zuv/loops.json'), 'utf8') };
}

test.each([
  ['Nuevo', ''],
  ['Otra', ''],
  ['Nuevo', ', after a start that was killed'],
])(
  'a backup from before a move follows it when it takes the place of the data root (%s%s)',
  async (name, afterKill) => {
    const { world, root, moved, place, loops } = await restoredFromBeforeMove(name);
    let isKilled = false;
    const killed = watchedFs(({ path }) => {
      isKilled ||= path.includes('loops.json.partial');
      if (isKilled) throw systemError('EIO');
    });
    if (afterKill)
      await attemptAsync(() => resolveDataRoot(testContext({ world, services: { fs: killed } }), ports, {}));
    expect(isKilled).toBe(afterKill !== '');
    expect((await start(world)).goesOn).toBe(false);
    // The page has the newer board and list of workspaces: it follows the last move alone.
    expect([dataRoot.zuvRootMovedConv, dataRoot.zuvRootMovedFrom]).toEqual([root, place === moved ? '' : moved]);
    expect(loops()).toContain(`cd '${place}/uno'`);
  },
);

test.each([
  ['write', []],
  ['read and write', ['open']],
])('its loops follow, too, once the user may %s what another one has restored for him', async (_may, reads) => {
  const { world, place, loops } = await restoredFromBeforeMove('Nuevo');
  const asks = ['access', 'mkdir', 'writeFile', 'rename'];
  const foreign = watchedFs(({ name, path }) => {
    const isRefused = asks.includes(name) || (path.endsWith('loops.json') && reads.includes(name));
    if (path.startsWith(place) && isRefused) throw systemError('EACCES');
  });
  await resolveDataRoot(testContext({ world, services: { fs: foreign } }), ports, {});
  const { call } = await start(world);
  await call('zuv:root-rebased');
  expect(loops()).toContain(`cd '${place}/uno'`);
});
