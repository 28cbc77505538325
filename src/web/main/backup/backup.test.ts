/*
 * Makes real archives with tar in scratch folders, unpacks them and compares the result with what
 * was put in. setUp joins createBackups to a mocked isIdle, a real durable map for the page and a
 * queue that serves as atRest. Trouble enters through replaced services: a spawn that does
 * something as the archiver starts, or a file system that refuses an operation. Pauses and expiry
 * follow the test's clock, so they pass only when a test advances it.
 */
import { execFileSync, type SpawnOptions, spawn } from 'node:child_process';
import * as fs from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { put, treeOf } from '../../../../test/files.ts';
import { during } from '../../../../test/held.ts';
import { useRoot } from '../../../../test/profile.ts';
import { createWorld } from '../../../../test/world.ts';
import type { Services } from '../../../base/main/services.ts';
import { createQueue } from '../../../base/queue.ts';
import type { Backups } from '../ports.ts';
import { openDurableMap } from '../stores/durable-map.ts';
import { waits } from '../waits.ts';
import { createBackups } from './index.ts';

function setUp(services: Partial<Services> = {}) {
  const scratch = createWorld();
  // An archiver could take them for patterns.
  const world = { ...scratch, profile: join(scratch.folder, '[1] *\\n') };
  // The name outside ASCII has to survive as well, since the archiver runs with LC_ALL=C.
  put(world.root, { '.zuv/conversations.json': '["chats"]', 'casa/src/a.txt': 'a', 'casa/ñ': '-> src/a.txt' });
  // Of these, a backup keeps only the key seed and web/owner.json; the other three lie below paths
  // in LEFT_OUT.
  put(world.profile, {
    '.zuv-keyseed': 'seed',
    'runtime/node': 'made anew',
    'chromium/Default/x': 'made anew',
    'web/owner.json': 'owner',
    'web/sessions/sessions.json': 'signed in',
  });
  fs.chmodSync(join(world.profile, 'web'), 0o700);
  const context = testContext({ world, services });
  useRoot(context);
  // The page's storage gets the real file system even where services bring a faulty one, so an
  // injected fault does not strike the test's own preparations.
  const page = openDurableMap({ ...context.services, fs }, join(world.profile, 'web'));
  /** Does one thing after the other, as the journal does. */
  const inTurn = createQueue();
  const isIdle = vi.fn(() => true);
  // A second call acts as a new process on the same profile: it knows none of the earlier exports
  // and sweeps their folders.
  const begin = () => createBackups(context, { isIdle, pageState: page.entries, atRest: inTurn });
  const backups = begin();
  const exported = () => fs.readdirSync(join(world.profile, 'web/exports'));
  return { ...context, world, page, inTurn, isIdle, begin, backups, exported };
}

/** Makes a backup, through the pauses that it makes when something has changed. */
const prepared = ({ backups, clock }: Pick<ReturnType<typeof setUp>, 'backups' | 'clock'>) =>
  during(backups.prepare(), () => clock.advance(waits.calm));

/** What an archive holds, by the paths that it had. */
function unpack(backups: Backups, id: string) {
  const backup = backups.open(id);
  if (!backup) throw new Error('There is no such backup.');
  const { folder } = createWorld();
  const target = join(folder, 'unpacked');
  fs.mkdirSync(target);
  execFileSync('tar', ['-xzf', '-', '-C', target], { input: fs.readFileSync(backup.fd) });
  // The descriptor belongs to whoever opened the backup. release only counts the reader down and
  // starts the wait for removal anew.
  fs.closeSync(backup.fd);
  backup.release();
  return { name: backup.name, target };
}

const isGone = (backups: Backups, id: string) => backups.open(id) === undefined;

test('holds all that a start needs, as it was at one moment, while somebody goes on writing', async () => {
  const { world, clock, page, inTurn, backups } = setUp();
  // Listening on a path leaves a socket in the data root. The backup must succeed despite it, and
  // the unpacked tree is expected without it.
  const server = createServer().listen(join(world.root, 'casa', 'dev'));
  onTestFinished(() => void server.close());
  let words = '';
  const write = async () => {
    words += 'x';
    put(world.root, { '.zuv/kanban.json': words });
    await page.change(['draft', words]);
  };
  await write();
  // Writes go through the same queue as atRest, so each falls wholly before or after the copying.
  // Otherwise the file and the page's draft could be caught with different words.
  const id = await during(backups.prepare(), () => inTurn(write));

  const { name, target } = unpack(backups, id);
  expect(name).toBe('Telvano-2026-01-01.tar.gz');
  // Entries are named from / on, so each absolute path comes back below the target.
  const [root, profile] = [join(target, world.root), join(target, world.profile)];
  const { '.zuv/kanban.json': then, ...work } = treeOf(root);
  expect(work).toEqual({ '.zuv/conversations.json': '["chats"]', 'casa/src/a.txt': 'a', 'casa/ñ': '-> src/a.txt' });
  // Shows that writing did go on after the copy was taken; without that, the test would prove
  // nothing about a single moment.
  expect(words.length).toBeGreaterThan(then?.length ?? 0);
  const kept = Object.keys(treeOf(profile)).filter((file) => !file.startsWith('web/durable-state'));
  expect(kept.sort()).toEqual(['.zuv-keyseed', 'web/owner.json']);
  const restored = openDurableMap({ fs, clock, platform: 'linux' }, join(profile, 'web'));
  expect(restored.entries()).toEqual([['draft', then]]);
  expect(JSON.parse(fs.readFileSync(join(target, 'ZUV-web-state.json'), 'utf8'))).toMatchObject({
    format: 'zuv-web-backup-v1',
    root: world.root,
    userData: world.profile,
    state: { draft: then },
  });
});

test('a data folder on another disk comes along, once', async () => {
  const { world, backups } = setUp();
  const elsewhere = join(world.folder, 'disk');
  // The real path of .zuv now lies outside the root, so the inventory takes it as a place of its
  // own, and the root contributes just the link.
  fs.renameSync(join(world.root, '.zuv'), elsewhere);
  fs.symlinkSync(elsewhere, join(world.root, '.zuv'));
  const { target } = unpack(backups, await backups.prepare());
  expect(treeOf(join(target, elsewhere))).toEqual({ 'conversations.json': '["chats"]' });
  expect(fs.readlinkSync(join(target, world.root, '.zuv'))).toBe(elsewhere);
});

/** The archiver, with something that happens as it starts. */
const archiver = (step: (options: SpawnOptions) => Partial<SpawnOptions> | undefined) =>
  ((command: string, args: string[], options: SpawnOptions) =>
    spawn(command, args, { ...options, ...step(options) })) as Services['spawn'];

const refusing = (code: string, name: string, within: string) =>
  watchedFs((operation) => {
    if (operation.name === name && operation.path.includes(within)) {
      // The path has to travel with the error: without it, sentenceFor would give its general
      // sentence for EACCES instead of naming the folder.
      throw Object.assign(systemError(code), { path: operation.path });
    }
  });

// The first case appends a b at each of the three tries, so the last one still ends in Changed.
// With /dev/full as its output, the archiver fails while it writes. The faked statfs offers 9 ×
// 4096 = 36,864 bytes, far below the reserve of 256 MiB, so that backup ends before the inventory
// is taken.
test.each<[string, RegExp, (place: { file: string }) => Partial<Services>]>([
  [
    'a file that changes meanwhile',
    /«.*a\.txt» cambió/,
    (place) => ({ spawn: archiver(() => void fs.appendFileSync(place.file, 'b')) }),
  ],
  [
    'a disk without room for the archive',
    /no cabe en el disco/,
    () => ({ spawn: archiver(() => ({ stdio: ['pipe', fs.openSync('/dev/full', 'w'), 'pipe'] })) }),
  ],
  [
    'a disk that others will soon need',
    /no cabe en el disco/,
    () => ({ fs: { ...fs, promises: { ...fs.promises, statfs: async () => ({ bavail: 9, bsize: 4096 }) } } as never }),
  ],
  ['a disk without any room', /no cabe en el disco/, () => ({ fs: refusing('ENOSPC', 'writeFile', 'exports') })],
  ['a folder that cannot be read', /no puede leer «.*src»/, () => ({ fs: refusing('EACCES', 'readdir', '/src') })],
])('%s is told, and nothing is left behind', async (_, sentence, servicesFor) => {
  // The services are built before the world exists. The path is filled in afterwards, and the
  // archiver's step reads it only when it runs.
  const place = { file: '' };
  const { world, exported, ...parts } = setUp(servicesFor(place));
  place.file = join(world.root, 'casa/src/a.txt');
  await expect(prepared(parts)).rejects.toThrow(sentence);
  // No polling is needed, for prepare awaits the removal of its draft before it rejects.
  expect(exported()).toEqual([]);
});

test('what changes while it is made is in it as it stands once all is quiet', async () => {
  const folder = { path: '' };
  // One change for each of the first two tries: the first adds the b, the second deletes ñ, and
  // the third finds the list empty and succeeds. A third change would use up TRIES.
  const changes = [
    () => fs.appendFileSync(join(folder.path, 'src/a.txt'), 'b'),
    () => fs.rmSync(join(folder.path, 'ñ')),
  ];
  const { world, ...parts } = setUp({ spawn: archiver(() => void changes.shift()?.()) });
  folder.path = join(world.root, 'casa');
  const { target } = unpack(parts.backups, await prepared(parts));
  expect(treeOf(join(target, folder.path))).toEqual({ 'src/a.txt': 'ab' });
});

test('while agents work nothing is prepared, and one that begins meanwhile is named as the reason', async () => {
  const place = { file: '' };
  const { world, backups, isIdle, exported } = setUp({
    spawn: archiver(() => {
      isIdle.mockReturnValue(false);
      // The change is needed as well: isIdle is asked only at the start and after a failure, so an
      // undisturbed archive would still be handed out. With Changed and no idleness, there is
      // neither a pause nor another try.
      fs.appendFileSync(place.file, 'b');
      return undefined;
    }),
  });
  place.file = join(world.root, 'casa/src/a.txt');
  // Left unawaited on purpose: prepare marks itself as busy before its first await, so the next
  // call is refused at once.
  const first = backups.prepare();
  await expect(backups.prepare()).rejects.toThrow('Ya se está preparando');
  await expect(first).rejects.toThrow('Hay agentes trabajando');
  await expect(backups.prepare()).rejects.toThrow('Hay agentes trabajando');
  expect(exported()).toEqual([]);
});

test('waits an hour for whoever has yet to fetch it or its rest, and gives way to the next', async () => {
  const { clock, world, backups, begin, exported } = setUp();
  const first = await backups.prepare();
  const second = await backups.prepare();
  // The first has no reader, so the second removes it before it begins to write.
  expect([isGone(backups, first), exported()]).toEqual([true, [second]]);
  const download = backups.open(second);
  // An open download calls off the removal, so even twice the waiting time does no harm.
  await clock.advance(2 * waits.exported);
  download?.release();
  await clock.advance(waits.exported - 1);
  // One tick before the end, opening and releasing starts a full wait again.
  backups.open(second)?.release();
  await clock.advance(waits.exported);
  expect(isGone(backups, second)).toBe(true);
  // The entry goes at once, but its folder is removed in the background, hence the poll.
  await expect.poll(exported).toEqual([]);

  const left = await backups.prepare();
  // The sweep at the start takes only names shaped like a token, so this file has to stay.
  put(world.profile, { 'web/exports/notes': 'of somebody else' });
  expect(isGone(begin(), left)).toBe(true);
  await expect.poll(exported).toEqual(['notes']);
});
