// A text beyond the runtime's largest string kills the process past every handler, and logs and damaged stores do
// grow that far. So every file is read through one of these, and none allocates more than the cap it is given.
import type { FileHandle } from 'node:fs/promises';
import { basename } from 'node:path';
import { attempt, attemptAsync, codeOf } from '../answer.ts';
import { parseJson } from '../json.ts';
import { KiB, MiB } from '../sizes.ts';
import { linesFromEnd } from './lines-from-end.ts';
import { fill, withOpenFile } from './open-file.ts';
import type { FileSystem } from './services.ts';

export const READ_TAIL_DEFAULT = 512 * KiB;

const SCAN_CAP = 4 * MiB;
const NEWLINE = 0x0a;

export type BoundedRead =
  | { ok: true; text: string; size: number }
  | { ok: false; reason: 'too-big'; size: number }
  | { ok: false; reason: 'enoent' }
  | { ok: false; reason: 'error'; err: unknown };

export function isMissing(failure: unknown): boolean {
  return codeOf(failure) === 'ENOENT';
}

/** Opens a file, and tells `use` its size: that of the file being read, even when the path is replaced. */
function withFile<T>(fs: FileSystem, file: string, use: (fd: number, size: number) => T): T {
  // Without O_NONBLOCK, opening a FIFO waits for a writer for ever.
  const fd = fs.openSync(file, fs.constants.O_RDONLY | fs.constants.O_NONBLOCK);
  try {
    const status = fs.fstatSync(fd);
    if (!status.isFile()) throw new Error(`${basename(file)} is not a regular file`);
    return use(fd, status.size);
  } finally {
    attempt(() => fs.closeSync(fd));
  }
}

/** Reads `size` bytes, or fewer when the file shrank meanwhile. */
export function readWhole(fs: FileSystem, fd: number, size: number): Buffer<ArrayBuffer> {
  const bytes = Buffer.alloc(size);
  let filled = 0;
  while (filled < size) {
    const count = fs.readSync(fd, bytes, filled, size - filled, filled);
    if (count <= 0) break;
    filled += count;
  }
  return bytes.subarray(0, filled);
}

function readOnce(fs: FileSystem, fd: number, offset: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  return bytes.subarray(0, Math.max(0, fs.readSync(fd, bytes, 0, length, offset)));
}

export function readFileBounded(fs: FileSystem, file: string, cap: number): BoundedRead {
  try {
    return withFile<BoundedRead>(fs, file, (fd, size) => {
      if (size > cap) return { ok: false, reason: 'too-big', size };
      const bytes = readWhole(fs, fd, size);
      return { ok: true, text: bytes.toString('utf8'), size: bytes.length };
    });
  } catch (err) {
    return isMissing(err) ? { ok: false, reason: 'enoent' } : { ok: false, reason: 'error', err };
  }
}

/** Reads a JSON file. Undefined when it is missing, over the cap, unreadable or not JSON. */
export function readJsonBounded(fs: FileSystem, file: string, cap: number): unknown {
  const read = readFileBounded(fs, file, cap);
  return read.ok ? parseJson(read.text) : undefined;
}

/** Reads a file's bytes. Null when it is missing, over the cap or unreadable. */
export function readFileBufBounded(fs: FileSystem, file: string, cap: number): Buffer<ArrayBuffer> | null {
  return attempt(() => withFile(fs, file, (fd, size) => (size > cap ? null : readWhole(fs, fd, size)))) ?? null;
}

/** Reads a store whose absence creates or destroys data: null only when it does not exist, any failure throws. */
export function readFileBufStrict(fs: FileSystem, file: string, cap: number): Buffer | null {
  let opened = false;
  try {
    return withFile(fs, file, (fd, size) => {
      opened = true;
      if (size > cap) throw new Error(`${basename(file)} is ${size} bytes, over the safety cap`);
      const bytes = readWhole(fs, fd, size);
      if (bytes.length < size) throw new Error(`${basename(file)} could not be read fully`);
      return bytes;
    });
  } catch (failure) {
    if (!opened && isMissing(failure)) return null;
    throw failure;
  }
}

/**
 * Reads a whole file that others may have put there, without holding up the main loop. It follows no link. Undefined
 * for what is over the cap, grows meanwhile or is no regular file; rejects when it cannot be read.
 */
export function readForeignFile(fs: FileSystem, path: string, cap: number): Promise<Buffer | undefined> {
  const read = async (file: FileHandle) => {
    const status = await file.stat();
    if (!status.isFile() || status.size > cap) return undefined;
    const bytes = await fill(file, Buffer.allocUnsafe(status.size + 1));
    return bytes.length > status.size ? undefined : bytes;
  };
  return withOpenFile(fs, path, read, fs.constants.O_NOFOLLOW);
}

/** The end of a file, from its first whole line on. Empty on any failure. */
export function readTailUtf8(fs: FileSystem, file: string, cap = READ_TAIL_DEFAULT): string {
  const tailOf = (fd: number, size: number) => {
    const length = Math.min(size, cap);
    const bytes = readOnce(fs, fd, size - length, length);
    if (bytes.length === size) return bytes.toString('utf8');
    const cut = bytes.indexOf(NEWLINE);
    return cut < 0 ? '' : bytes.toString('utf8', cut + 1);
  };
  return attempt(() => withFile(fs, file, tailOf)) ?? '';
}

/** The beginning of a file, up to its last whole line. Empty on any failure. */
export function readHeadUtf8(
  fs: FileSystem,
  file: string,
  cap = READ_TAIL_DEFAULT,
  { keepPartialLine = false } = {},
): string {
  const headOf = (fd: number, size: number) => {
    const bytes = readOnce(fs, fd, 0, Math.min(size, cap));
    const end = keepPartialLine || bytes.length === size ? bytes.length : bytes.lastIndexOf(NEWLINE) + 1;
    return bytes.toString('utf8', 0, end);
  };
  return attempt(() => withFile(fs, file, headOf)) ?? '';
}

/** The first `cap` bytes, wherever they end, for a caller that must tell an empty file from a failure. Throws. */
export function readHeadStrict(fs: FileSystem, file: string, cap: number): string {
  return withFile(fs, file, (fd, size) => readWhole(fs, fd, Math.min(size, cap)).toString('utf8'));
}

/**
 * What `test` gives for the newest line for which it gives anything, among the lines of the last `cap` bytes that hold
 * `word`. Null when there is none. Never rejects: undefined tells a failure, after which it is worth asking again.
 */
export function scanTailLines<T>(
  fs: FileSystem,
  file: string,
  test: (line: string) => T | null | undefined | false,
  { word = '', cap = SCAN_CAP } = {},
): Promise<T | null | undefined> {
  return attemptAsync(async () => {
    for await (const line of linesFromEnd(fs, file, { words: [word], reach: cap > 0 ? cap : SCAN_CAP })) {
      const found = test(line);
      if (found) return found;
    }
    return null;
  });
}
