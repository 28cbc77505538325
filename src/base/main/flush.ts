import type { PathLike } from 'node:fs';
import { codeOf } from '../answer.ts';
import type { Disk, FileSystem } from './services.ts';

const NO_FOLDER_FLUSH = ['EINVAL', 'ENOTSUP', 'EOPNOTSUPP'];
const NO_FOLDER_FLUSH_ON_WINDOWS = [...NO_FOLDER_FLUSH, 'EISDIR', 'EPERM', 'EBADF', 'EACCES'];
const TRIES = 2;

function cannotFlushFolders(platform: Disk['platform'], failure: unknown): boolean {
  return (platform === 'win32' ? NO_FOLDER_FLUSH_ON_WINDOWS : NO_FOLDER_FLUSH).includes(codeOf(failure) ?? '');
}

/** Brings a file, or the names in a folder, onto the device. Throws on failure. */
export function flush(fs: FileSystem, path: string): void {
  const fd = fs.openSync(path, 'r');
  try {
    fs.fsyncSync(fd);
  } finally {
    fs.closeSync(fd);
  }
}

export async function flushAsync(fs: FileSystem, path: PathLike): Promise<void> {
  const handle = await fs.promises.open(path, 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/** Flushes a folder, at the second try if need be. True also when the system cannot flush folders. */
export function flushFolder({ fs, platform }: Disk, folder: string): boolean {
  for (let tried = 0; tried < TRIES; tried++) {
    try {
      flush(fs, folder);
      return true;
    } catch (failure) {
      if (cannotFlushFolders(platform, failure)) return true;
    }
  }
  return false;
}

/** Does as `flushFolder`, but rejects with the second failure. */
export async function flushFolderAsync({ fs, platform }: Disk, folder: PathLike): Promise<void> {
  for (let tried = 1; ; tried++) {
    try {
      return await flushAsync(fs, folder);
    } catch (failure) {
      if (cannotFlushFolders(platform, failure)) return;
      if (tried === TRIES) throw failure;
    }
  }
}
