// Work on whole folder trees, a few operations at a time: the runtime's own starts all of a folder's at once, and every
// store's write would wait behind them.
import { attemptAsync } from '../answer.ts';
import { isMissing } from './read.ts';
import type { FileSystem } from './services.ts';
import { changeMarkOf } from './status.ts';

/** A path as bytes: a name that is not valid UTF-8 cannot be opened through its text, and would pass for vanished. */
export type Place = Buffer;

/** How many operations run at once. The runtime has four threads for files, and the stores must find one free. */
const LANES = 3;

const OWNER_RIGHTS = 0o700;

export function placeOf(folder: Place, name: Buffer): Place {
  return Buffer.concat([folder, Buffer.from('/'), name]);
}

/** The names in a folder. A link is a leaf, wherever it leads. */
export async function entriesOf(fs: FileSystem, folder: Place): Promise<{ leaves: Buffer[]; folders: Buffer[] }> {
  const entries = await fs.promises.readdir(folder, { withFileTypes: true, encoding: 'buffer' });
  return {
    leaves: entries.filter((entry) => !entry.isDirectory()).map(({ name }) => name),
    folders: entries.filter((entry) => entry.isDirectory()).map(({ name }) => name),
  };
}

/** Does the work for all items, a few at a time. It settles only when all have stopped, so the caller can clean up. */
export async function inLanes<T>(items: T[], work: (item: T) => Promise<void>): Promise<void> {
  const failures: unknown[] = [];
  const queue = items.values();
  const lane = async () => {
    for (const item of queue) {
      await work(item).catch((failure) => failures.push(failure));
      if (failures.length > 0) return;
    }
  };
  await Promise.all(Array.from({ length: LANES }, lane));
  if (failures.length > 0) throw failures[0];
}

async function remove(fs: FileSystem, path: Place): Promise<void> {
  const { promises } = fs;
  try {
    const status = await promises.lstat(path);
    if (!status.isDirectory()) return await promises.unlink(path);
    // Package caches make their folders read-only, and nothing can be taken out of such a folder.
    if (~status.mode & OWNER_RIGHTS) await attemptAsync(() => promises.chmod(path, OWNER_RIGHTS));
    const { leaves, folders } = await entriesOf(fs, path);
    await inLanes(leaves, (name) => remove(fs, placeOf(path, name)));
    for (const name of folders) await remove(fs, placeOf(path, name));
    await promises.rmdir(path);
  } catch (failure) {
    if (!isMissing(failure)) throw failure;
  }
}

/** Deletes an entry with everything below it, following no link. One that is absent is no failure. */
export function removeTreeAsync(fs: FileSystem, path: string): Promise<void> {
  return remove(fs, Buffer.from(path));
}

/** A text that changes with anything in the tree. Rejects when something cannot be looked at. */
export async function changeMarkOfTree(fs: FileSystem, path: string): Promise<string> {
  const marks: string[] = [];
  const mark = async (place: Place) => void marks.push(changeMarkOf(await fs.promises.lstat(place)));
  async function visit(folder: Place): Promise<void> {
    await mark(folder);
    const { leaves, folders } = await entriesOf(fs, folder);
    await inLanes(leaves, (name) => mark(placeOf(folder, name)));
    for (const name of folders) await visit(placeOf(folder, name));
  }
  await visit(Buffer.from(path));
  return marks.sort().join();
}
