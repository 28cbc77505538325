// Whatever is written here is built beside its place and only then given its name: after a crash, a name holds the
// whole old thing or the whole new one. All but the caches is flushed first, so that this holds after a power cut too.
import { dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../answer.ts';
import { flush, flushFolderAsync } from './flush.ts';
import type { Disk, FileSystem } from './services.ts';

/** The mode of a file that only its owner may read. */
export const PRIVATE = 0o600;
export const PRIVATE_FOLDER = 0o700;

/** Flushes a folder where the file system can. The name is given either way. */
function tryFlushFolder(fs: FileSystem, folder: string): void {
  attempt(() => flush(fs, folder));
}

function publish(fs: FileSystem, path: string, build: (draft: string) => void): void {
  // A fixed name, so that the next attempt clears what a crash left.
  const draft = `${path}.partial`;
  const discard = () => fs.rmSync(draft, { recursive: true, force: true });
  fs.mkdirSync(dirname(path), { recursive: true });
  discard();
  try {
    build(draft);
    fs.renameSync(draft, path);
  } catch (failure) {
    attempt(discard);
    throw failure;
  }
  tryFlushFolder(fs, dirname(path));
}

/** Replaces a small file, creating its folder when needed. Throws on failure, with the old file in place. */
export function writeFileWhole(fs: FileSystem, file: string, data: string | Uint8Array, mode?: number): void {
  publish(fs, file, (draft) => {
    fs.writeFileSync(draft, data, { flag: 'wx', mode });
    flush(fs, draft);
  });
}

/** Replaces a private file in the same way, without holding up the main loop. Answers the new size. */
export async function replaceDurably(disk: Disk, file: string, pieces: Iterable<string | Uint8Array>): Promise<number> {
  const { promises } = disk.fs;
  const draft = `${file}.tmp`;
  const discard = () => promises.rm(draft, { force: true });
  await discard();
  try {
    // Piece by piece, so that the main loop goes on in between.
    await promises.writeFile(draft, pieces, { flag: 'wx', mode: PRIVATE, flush: true });
    const { size } = await promises.stat(draft);
    await promises.rename(draft, file);
    // The name is given either way.
    await attemptAsync(() => flushFolderAsync(disk, dirname(file)));
    return size;
  } catch (failure) {
    await attemptAsync(discard);
    throw failure;
  }
}

/**
 * Writes a private record whose loss costs only time. It is replaced whole but not flushed, since a flush can hold the
 * main loop for longer than the record saves. A failure leaves the old file and is not reported.
 */
export function writeCache(fs: FileSystem, file: string, value: unknown): void {
  attempt(() => writeCacheText(fs, file, JSON.stringify(value)));
}

/** Does the same for a caller that has the JSON text already. */
export function writeCacheText(fs: FileSystem, file: string, text: string): void {
  const draft = `${file}.tmp`;
  attempt(() => {
    fs.writeFileSync(draft, text, { mode: PRIVATE });
    fs.renameSync(draft, file);
  });
}

/** Copies a tree. Links keep their text; sockets and FIFOs are left out, as their copy would fail or wait for ever. */
function copyTree(fs: FileSystem, source: string, target: string): void {
  const status = fs.lstatSync(source);
  if (status.isSymbolicLink()) {
    fs.symlinkSync(fs.readlinkSync(source), target);
  } else if (status.isFile()) {
    fs.copyFileSync(source, target, fs.constants.COPYFILE_FICLONE);
    flush(fs, target);
  } else if (status.isDirectory()) {
    fs.mkdirSync(target, status.mode | PRIVATE_FOLDER);
    for (const name of fs.readdirSync(source)) copyTree(fs, join(source, name), join(target, name));
    tryFlushFolder(fs, target);
  }
}

/** Whether `copyIfAbsent` has anything to do: the source is a file or a folder, and the target's name is free. */
export function needsCopy(fs: FileSystem, source: string, target: string): boolean {
  const status = fs.statSync(source, { throwIfNoEntry: false });
  if (!status?.isFile() && !status?.isDirectory()) return false;
  return !fs.lstatSync(target, { throwIfNoEntry: false });
}

/** Copies a file or a whole folder and never overwrites. Throws on failure, with nothing under the target's name. */
export function copyIfAbsent(fs: FileSystem, source: string, target: string): void {
  if (needsCopy(fs, source, target)) publish(fs, target, (draft) => copyTree(fs, fs.realpathSync(source), draft));
}
