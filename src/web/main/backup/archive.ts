// Data root and profile in one archive, which holds them as they were at one moment. The application's own files go in as
// copies of that moment, so nobody has to stop typing. Whatever else has changed until the archive is written spoils it.
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { attemptAsync, codeOf } from '../../../base/answer.ts';
import { copyBytes } from '../../../base/main/copy.ts';
import { outputOf } from '../../../base/main/output.ts';
import { realPathOf } from '../../../base/main/real-path.ts';
import type { Services } from '../../../base/main/services.ts';
import { unlessAbsentAsync } from '../../../base/main/status.ts';
import { inLanes, type Place, removeTreeAsync } from '../../../base/main/tree.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../base/main/write.ts';
import { isAtOrBelow, isBelow } from '../../../base/paths.ts';
import { MiB } from '../../../base/sizes.ts';
import type { PageStorage } from '../../../shell/index.ts';
import { zuvPaths } from '../../../workspaces/main/index.ts';
import { piecesOf } from '../stores/durable-map.ts';
import { waits } from '../waits.ts';
import { createInventory, namesOf } from './inventory.ts';

const TAR = '/usr/bin/tar';

/** The exit code after which only some files have changed while they were read. That is looked into here. */
const SOME_CHANGED = 1;

const COPIES_MAX = 5;

/** How much room others on this disk keep, to go on while the archive grows. */
const RESERVE = 256 * MiB;

/**
 * What a backup lacks of the profile: what each start makes anew, and what belongs to this computer or to who is signed
 * in now.
 */
const LEFT_OUT = ['runtime', 'chromium', 'instance', 'web/exports', 'web/sessions', 'web/pending-dialog.json'];

const STATE = 'ZUV-web-state.json';

/** The archive's name while it waits to be fetched. */
export const ARCHIVE = 'archive';

export interface ArchiveParts {
  services: Services;
  profile: string;
  root: string;
  /** What the page keeps in its storage. */
  pageState(): ReturnType<PageStorage['read']>;
  /** Runs the work once everything is on disk, and before any other input acts. */
  atRest<Result>(work: () => Promise<Result>): Promise<Result>;
  signal: AbortSignal;
}

/** Something changed while the archive was written. Its message is the path, for the user to look at. */
export class Changed extends Error {}

const codedFailure = (code: string, message: string, path?: string) =>
  Object.assign(new Error(message), { code, path });

/** Gives the archiver's failures a code, for it tells them in words alone. */
function failureOf(told: string): Error {
  if (/No space left|quota exceeded/i.test(told)) return codedFailure('ENOSPC', told);
  const unread = /^tar: (.+): Cannot \w+: Permission denied$/m.exec(told)?.[1];
  return unread ? codedFailure('EACCES', told, `/${unread}`) : new Error(told.trim() || 'The archiver has failed');
}

/**
 * Writes the archive into the folder `draft`, and leaves nothing else there. When it rejects, the rest is the caller's
 * to remove.
 */
export async function writeArchive(parts: ArchiveParts, draft: string): Promise<void> {
  const { services, atRest, pageState, signal } = parts;
  const { fs, clock, spawn, env } = services;
  const { promises } = fs;
  const [root, data, profile] = [parts.root, zuvPaths(parts.root).data, parts.profile].map((path) =>
    realPathOf(fs, path),
  ) as [string, string, string];
  const copies = join(draft, 'copies');
  // The data folder may be a link to another place.
  const wanted = [...new Set([root, data, profile])];
  const inventory = createInventory(fs, {
    places: wanted.filter((one) => !wanted.some((other) => isBelow(one, other))),
    leftOut: LEFT_OUT.map((name) => join(profile, name)),
    isOwn: (folder) =>
      /\/\.zuv$/.test(folder) || folder === data || folder === profile || isAtOrBelow(folder, join(profile, 'web')),
  });

  const copyOf = (place: Place) => Buffer.concat([Buffer.from(copies), place]);

  /** Copies the application's own files. Answers their names. */
  async function copyOwn(folders: Place[]): Promise<Buffer> {
    for (let tried = 0; tried < COPIES_MAX; tried++) {
      await removeTreeAsync(fs, copies);
      for (const folder of folders) await promises.mkdir(copyOf(folder), { recursive: true, mode: PRIVATE_FOLDER });
      const files = await inventory.own(folders);
      const state = await pageState();
      // The next look finds out which files have gone.
      await unlessAbsentAsync(() => inLanes(files, ({ place }) => copyBytes(fs, place, copyOf(place))));
      if (!isDeepStrictEqual(files, await inventory.own(folders))) continue;
      await writeState(state);
      return Buffer.concat([namesOf(files.map(({ place }) => place)), Buffer.from(`${STATE}\0`)]);
    }
    throw new Changed(profile);
  }

  async function writeState(state: [string, string][]): Promise<void> {
    const consistency = 'unchanged-inventory-and-ui-state';
    const head = { format: 'zuv-web-backup-v1', consistency, root, userData: profile, at: clock.now() };
    const pieces = piecesOf(state, JSON.stringify(head).slice(1, -1));
    await promises.writeFile(join(copies, STATE), pieces, { flag: 'wx', mode: PRIVATE });
  }

  async function hasRoom(): Promise<boolean> {
    const { bavail, bsize } = await promises.statfs(draft);
    return bavail * bsize > RESERVE;
  }

  async function pack(names: Buffer[], own: string): Promise<void> {
    const archive = fs.openSync(join(draft, ARCHIVE), 'wx', PRIVATE);
    // The files are named one by one, so that no path is taken for a pattern, and nothing comes in that the inventory
    // lacks. A name that the archiver cannot read is told as it is.
    const reading = ['--no-recursion', '--null', '--no-unquote', '--quoting-style=literal'];
    const sources = ['-C', '/', '--files-from=-', '-C', copies, `--files-from=${own}`];
    const child = spawn(
      TAR,
      ['--create', '--file=-', '--use-compress-program=gzip -1', '--sparse', ...reading, ...sources],
      { stdio: ['pipe', archive, 'pipe'], env: { PATH: env.PATH, LC_ALL: 'C' }, signal },
    );
    fs.closeSync(archive);
    // The archiver may have failed before it has read them all.
    child.stdin?.on('error', () => {}).end(Buffer.concat(names));
    const stopLooking = clock.every(waits.room, () => void attemptAsync(async () => (await hasRoom()) || child.kill()));
    const { code, stderr } = await outputOf(clock, child).finally(stopLooking);
    if (code === 0 || code === SOME_CHANGED) return;
    throw (await hasRoom()) ? failureOf(stderr.text) : codedFailure('ENOSPC', 'The disk is full');
  }

  if (!(await hasRoom())) throw codedFailure('ENOSPC', 'The disk is full');
  const before = await inventory.all();
  const own = join(draft, 'own');
  await promises.writeFile(own, await atRest(() => copyOwn(before.ownFolders)));
  const failure = await pack(before.names, own).then(
    () => undefined,
    (reason: unknown) => reason,
  );
  if (codeOf(failure)) throw failure;
  const after = await inventory.all();
  if (after.digest !== before.digest) throw new Changed(after.latest);
  if (failure) throw failure;
  for (const used of [copies, own]) await removeTreeAsync(fs, used);
}
