// Reading a file that nobody else may have touched: it is judged before, while and after it is open.
import type { Stats } from 'node:fs';
import type { FileSystem } from '../../../../../base/main/services.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { sameFileIdentity } from './identity.ts';

/**
 * Judges a path by its lstat, opens it, and hands out the descriptor only if the open file has the
 * same identity. The reader keeps the returned `opened` status as its reference and, once the
 * bytes are in, compares both the descriptor and the path with it before closing. The comparisons
 * go through sameFileIdentity, so a hard link that this program itself adds or removes meanwhile
 * is no change.
 */
export const isOwn = ({ uid }: Stats) => process.getuid === undefined || uid === process.getuid();
export const isOpenToOthers = ({ mode }: Stats) => (mode & 0o077) !== 0;
export const isWritableByOthers = ({ mode }: Stats) => (mode & 0o022) !== 0;

export interface Demands {
  /** Nobody else may even read it. */
  privateMode?: boolean;
  executable?: boolean;
}

/** Opens a file that meets the demands. The caller closes `fd`. */
export function checkedRegularFile(
  fs: FileSystem,
  file: string,
  maxSize: number,
  { privateMode = false, executable = false }: Demands = {},
): { fd: number; opened: Stats } {
  const before = fs.lstatSync(file);
  const isOpen = privateMode ? isOpenToOthers(before) : isWritableByOthers(before);
  const canRun = (before.mode & 0o111) !== 0;
  if (!before.isFile() || before.size > maxSize || isOpen || (executable && !canRun) || !isOwn(before))
    throw new Error('Unsafe Grok file');
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = fs.constants;
  // O_NOFOLLOW makes the open fail if the path became a symbolic link after the lstat, and
  // O_NONBLOCK keeps it from hanging on a pipe put there.
  const fd = fs.openSync(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  const opened = fs.fstatSync(fd);
  if (sameFileIdentity(opened, before)) return { fd, opened };
  fs.closeSync(fd);
  throw new Error('Grok file changed before read');
}

export function verifyStableFile(fs: FileSystem, file: string, opened: Stats, fd: number): void {
  // The descriptor shows a write into the file, the path shows another file moved over its name.
  if (!sameFileIdentity(opened, fs.fstatSync(fd)) || !sameFileIdentity(opened, fs.lstatSync(file)))
    throw new Error('Grok file changed while reading');
}

export function readPrivateFile(fs: FileSystem, file: string, maxSize = MiB): Buffer {
  const { fd, opened } = checkedRegularFile(fs, file, maxSize, { privateMode: true });
  try {
    const bytes = fs.readFileSync(fd);
    if (bytes.length !== opened.size) throw new Error('Grok private file read was incomplete');
    verifyStableFile(fs, file, opened, fd);
    return bytes;
  } finally {
    fs.closeSync(fd);
  }
}
