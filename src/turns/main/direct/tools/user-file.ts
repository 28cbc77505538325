// Writing a file that is the user's. Unlike a store of the application it keeps its mode, its owner and the links to
// it, and no name beside it is ours to clear. A full disk leaves its old content whole.
import type { Stats } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { attemptAsync, codeOf } from '../../../../base/answer.ts';
import { randomHex } from '../../../../base/ids.ts';
import { flushAsync } from '../../../../base/main/flush.ts';
import type { FileSystem } from '../../../../base/main/services.ts';
import { unlessAbsent } from '../../../../base/main/status.ts';
import { PRIVATE } from '../../../../base/main/write.ts';

const MODE_BITS = 0o7777;

/**
 * The failures after which the file may be writable all the same: a closed folder, an owner or a mode that is not ours
 * to give, a mount point.
 */
const NOT_REPLACEABLE = new Set<unknown>(['EACCES', 'EROFS', 'EPERM', 'EINVAL', 'ENOTSUP', 'ENOSYS', 'EBUSY']);

/**
 * Makes a folder and those around it. Node's own recursive `mkdir` never ends below a folder that answers every attempt
 * with ENOENT, as /proc does.
 */
async function makeFolder(fs: FileSystem, folder: string): Promise<void> {
  if (unlessAbsent(() => fs.statSync(folder))) return;
  await makeFolder(fs, dirname(folder));
  try {
    await fs.promises.mkdir(folder);
  } catch (failure) {
    if (codeOf(failure) !== 'EEXIST') throw failure;
  }
}

/** Where the path leads, also through a link to a file that is not there yet. */
async function targetOf(fs: FileSystem, path: string): Promise<string> {
  const folder = await fs.promises.realpath(dirname(path));
  const file = join(folder, basename(path));
  const link = await attemptAsync(() => fs.promises.readlink(file));
  if (link === undefined) return file;
  // Not `join`, which would take out a ".." that follows another link.
  return targetOf(fs, isAbsolute(link) ? link : `${folder}/${link}`);
}

async function replace(fs: FileSystem, file: string, bytes: Buffer, old: Stats | undefined): Promise<void> {
  const { promises } = fs;
  const draft = join(dirname(file), `.${randomHex(8)}.partial`);
  try {
    await promises.writeFile(draft, bytes, { flag: 'wx', mode: old && PRIVATE });
    await flushAsync(fs, draft);
    if (old) {
      await promises.chown(draft, old.uid, old.gid);
      const mode = old.mode & MODE_BITS;
      if (((await promises.stat(draft)).mode & MODE_BITS) !== mode) await promises.chmod(draft, mode);
    }
    await promises.rename(draft, file);
  } catch (failure) {
    await attemptAsync(() => promises.unlink(draft));
    throw failure;
  }
}

/** Writes over a file in place. The room is taken first, while the old bytes still stand. */
async function overwrite({ promises }: FileSystem, file: string, bytes: Buffer, { size }: Stats): Promise<void> {
  try {
    await promises.appendFile(file, bytes.subarray(size));
  } catch (failure) {
    await attemptAsync(() => promises.truncate(file, size));
    throw failure;
  }
  await promises.writeFile(file, bytes, { flag: 'r+' });
  await promises.truncate(file, bytes.length);
}

export async function writeUserFile(fs: FileSystem, path: string, content: string): Promise<void> {
  const old = unlessAbsent(() => fs.statSync(path));
  if (old && !old.isFile()) throw new Error(`${path} is not a regular file`);
  // A rename asks only the folder for permission, and would replace a read-only file.
  if (old) await fs.promises.access(path, fs.constants.W_OK);
  else await makeFolder(fs, dirname(path));

  const bytes = Buffer.from(content);
  // A rename would part a file from its other names.
  if (old && old.nlink > 1) return overwrite(fs, path, bytes, old);
  try {
    await replace(fs, await targetOf(fs, path), bytes, old);
  } catch (failure) {
    if (!old || !NOT_REPLACEABLE.has(codeOf(failure))) throw failure;
    await overwrite(fs, path, bytes, old);
  }
}
