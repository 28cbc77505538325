// The runtime's own recursive copy fails on a socket and on a file that vanishes meanwhile, and folders in use have both.
import { dirname, isAbsolute, resolve } from 'node:path';
import { attemptAsync } from '../answer.ts';
import { flushAsync, flushFolderAsync } from './flush.ts';
import { isMissing } from './read.ts';
import type { Disk } from './services.ts';
import { entriesOf, inLanes, type Place, placeOf } from './tree.ts';
import { PRIVATE_FOLDER } from './write.ts';

export interface CopyOptions {
  /** Names directly in the source that are left out. */
  without?: string[];
  /** Relative links get the absolute form of what they mean in the source. */
  anchorLinks?: boolean;
}

interface Job extends Disk, CopyOptions {
  files: Place[];
  folders: { path: Place; mode: number }[];
}

const PERMISSIONS = 0o7777;
const TRIES = 3;

/** The second listing finds what was renamed while the entries of the first were being copied. */
const LISTINGS = 2;

async function linkText({ fs, anchorLinks }: Job, link: Place): Promise<Buffer | string> {
  const text = await fs.promises.readlink(link, 'buffer');
  return anchorLinks && !isAbsolute(String(text)) ? resolve(dirname(String(link)), String(text)) : text;
}

async function copyContents(job: Job, source: Place, target: Place, without: string[]): Promise<void> {
  const settled = new Set(without.map((name) => Buffer.from(name).toString('hex')));
  for (let listing = 0; listing < LISTINGS; listing++) {
    const { leaves, folders } = await entriesOf(job.fs, source).catch((failure) => {
      if (isMissing(failure)) return { leaves: [], folders: [] };
      throw failure;
    });
    const copy = async (name: Buffer) => {
      const key = name.toString('hex');
      if (!settled.has(key) && (await copyUnlessGone(job, placeOf(source, name), placeOf(target, name))))
        settled.add(key);
    };
    // Files first: a store is then never newer than the folders that it refers to.
    await inLanes(leaves, copy);
    for (const name of folders) await copy(name);
  }
}

async function copyEntry(job: Job, source: Place, target: Place, without: string[] = []): Promise<void> {
  const { promises, constants } = job.fs;
  const status = await promises.lstat(source);
  if (status.isSymbolicLink()) {
    await promises.symlink(await linkText(job, source), target);
  } else if (status.isFile()) {
    await promises.copyFile(source, target, constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL);
    job.files.push(target);
  } else if (status.isDirectory()) {
    await promises.mkdir(target, PRIVATE_FOLDER);
    await copyContents(job, source, target, without);
    job.folders.push({ path: target, mode: status.mode & PERMISSIONS });
  }
}

/** False when the source is gone. "No such file" may also speak of the target, or of a source that was being replaced. */
async function copyUnlessGone(job: Job, source: Place, target: Place): Promise<boolean> {
  for (let tried = 1; ; tried++) {
    try {
      await copyEntry(job, source, target);
      return true;
    } catch (failure) {
      if (!isMissing(failure)) throw failure;
      if (await job.fs.promises.lstat(source).then(() => false, isMissing)) return false;
      if (tried === TRIES) throw failure;
    }
  }
}

/**
 * Copies a file, a link or a folder to a free name, and flushes the copy (not the folder that holds `target`). Links keep
 * their text and modes are kept; sockets, FIFOs and entries that vanish meanwhile are left out. It rejects on any other
 * failure, and what it made until then is the caller's to remove.
 */
export async function copyTreeAsync(
  disk: Disk,
  source: string,
  target: string,
  options: CopyOptions = {},
): Promise<void> {
  const { fs, platform } = disk;
  const job: Job = { ...options, fs, platform, files: [], folders: [] };
  await copyEntry(job, Buffer.from(source), Buffer.from(target), options.without);
  // When the source itself was moved or its disk pulled out, all that was left has passed for vanished.
  await fs.promises.lstat(source);
  await inLanes(job.files, (file) => flushAsync(fs, file));
  await inLanes(job.folders, async ({ path, mode }) => {
    // Some file systems have no modes.
    await attemptAsync(() => fs.promises.chmod(path, mode));
    await flushFolderAsync(disk, path);
  });
}
