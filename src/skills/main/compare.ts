/*
 * Tells whether two skills have the same content and when a folder last changed, without following
 * links. Folders are compared by their lists of names first, then entry by entry; the first
 * difference throws, which ends the whole walk, and arbolesIguales turns that and any read error
 * into false. Paths and names stay bytes throughout, so names that are not valid UTF-8 work too.
 */
import type { FileHandle } from 'node:fs/promises';
import { attemptAsync } from '../../base/answer.ts';
import { fill, withOpenFile } from '../../base/main/open-file.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { entriesOf, inLanes, type Place, placeOf } from '../../base/main/tree.ts';
import { MiB } from '../../base/sizes.ts';
import { CENTINELA } from '../origin.ts';

const CHUNK = MiB;

/**
 * Reads both files in step until a chunk comes back short. For 5 bytes the buffers hold 6, so the
 * first read is short and ends it; had both files grown alike, reading would go on.
 */
async function haveSameBytes(one: FileHandle, other: FileHandle, size: number): Promise<boolean> {
  // One byte more than the size, so that a file that has grown meanwhile shows it.
  const [left, right] = [one, other].map(() => Buffer.allocUnsafe(Math.min(size + 1, CHUNK))) as [Buffer, Buffer];
  for (let at = 0; ; at += left.length) {
    const [here, there] = await Promise.all([fill(one, left, at), fill(other, right, at)]);
    if (!here.equals(there)) return false;
    if (here.length < left.length) return true;
  }
}

function requireSame(isSame: boolean, path: Place): void {
  if (!isSame) throw new Error(`${path} differs`);
}

/**
 * lstat judges a link as itself. Anything that is neither folder, link nor regular file makes the
 * skills differ, and unequal sizes settle it before a file is opened.
 */
async function compareEntry(fs: FileSystem, a: Place, b: Place): Promise<void> {
  const [one, other] = await Promise.all([fs.promises.lstat(a), fs.promises.lstat(b)]);
  if (one.isDirectory()) {
    requireSame(other.isDirectory(), a);
    await compareFolders(fs, a, b);
  } else if (one.isSymbolicLink()) {
    requireSame(other.isSymbolicLink(), a);
    const [here, there] = await Promise.all([a, b].map((link) => fs.promises.readlink(link, 'buffer')));
    requireSame(Boolean(there && here?.equals(there)), a);
  } else {
    requireSame(one.isFile() && other.isFile() && one.size === other.size, a);
    const isSame = await withOpenFile(fs, a, (here) => {
      return withOpenFile(fs, b, (there) => haveSameBytes(here, there, one.size));
    });
    requireSame(isSame, a);
  }
}

async function contentOf(fs: FileSystem, folder: Place): Promise<{ leaves: Buffer[]; folders: Buffer[] }> {
  const { leaves, folders } = await entriesOf(fs, folder);
  // This runs for every folder of the walk, so an origin mark is ignored at any depth.
  const content = (names: Buffer[]) => names.filter((name) => !name.equals(Buffer.from(CENTINELA)));
  return { leaves: content(leaves), folders: content(folders) };
}

/**
 * Hex contains no slash, so joined names cannot be mistaken for other ones. Sorting makes the
 * order of the listing irrelevant.
 */
const listOf = (names: Buffer[]) =>
  names
    .sort(Buffer.compare)
    .map((name) => name.toString('hex'))
    .join('/');

async function compareFolders(fs: FileSystem, a: Place, b: Place): Promise<void> {
  const [here, there] = await Promise.all([contentOf(fs, a), contentOf(fs, b)]);
  requireSame(listOf(here.leaves) === listOf(there.leaves) && listOf(here.folders) === listOf(there.folders), a);
  const compare = (name: Buffer) => compareEntry(fs, placeOf(a, name), placeOf(b, name));
  // Subfolders go one at a time, so that depth does not multiply the files open at once.
  await inLanes(here.leaves, compare);
  for (const name of here.folders) await compare(name);
}

/** Whether two skills have the same content, whatever their origins. False when either cannot be read. */
export async function arbolesIguales(fs: FileSystem, a: string, b: string): Promise<boolean> {
  return (await attemptAsync(() => compareFolders(fs, Buffer.from(a), Buffer.from(b)).then(() => true))) ?? false;
}

/**
 * Uses ctime, which also moves when only the mode changes and which programs cannot set back as
 * they can mtime.
 */
async function newestBelow(fs: FileSystem, folder: Place): Promise<number> {
  const { leaves, folders } = await entriesOf(fs, folder);
  let newest = 0;
  const look = async (name: Buffer) => {
    const { ctimeMs } = await fs.promises.lstat(placeOf(folder, name));
    newest = Math.max(newest, ctimeMs);
  };
  await inLanes([...leaves, ...folders], look);
  for (const name of folders) newest = Math.max(newest, await newestBelow(fs, placeOf(folder, name)));
  return newest;
}

/** Finds when anything in a folder last changed. A new name of the folder itself is no change. */
export async function lastChangeIn(fs: FileSystem, folder: string): Promise<number> {
  // Renaming a folder can change its ctime, so the folder itself is judged by mtime, which moves
  // when an entry is added or removed.
  const { mtimeMs } = await fs.promises.lstat(folder);
  return Math.max(mtimeMs, await newestBelow(fs, Buffer.from(folder)));
}
