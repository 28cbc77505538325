// SHA-256 of the program, which is well over a hundred megabytes: read in pieces, and remembered while it is untouched.
import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { promisify } from 'node:util';
import type { FileSystem } from '../../../../../base/main/services.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { checkedRegularFile, verifyStableFile } from './checked-file.ts';
import { sameFileIdentity } from './identity.ts';

const BINARY_MAX = 256 * MiB;
const REMEMBERED_MAX = 32;

/** For all providers, the newest first. */
const _digestPorIdentidad: { status: Stats; digest: string }[] = [];

/** Of the first `size` bytes; undefined when there are fewer. */
async function digestOf(fs: FileSystem, fd: number, size: number): Promise<string | undefined> {
  const read = promisify(fs.read);
  const hash = createHash('sha256');
  const piece = Buffer.allocUnsafe(Math.min(size, MiB));
  let done = 0;
  while (done < size) {
    const { bytesRead } = await read(fd, piece, 0, Math.min(piece.length, size - done), done);
    if (bytesRead === 0) return undefined;
    hash.update(piece.subarray(0, bytesRead));
    done += bytesRead;
  }
  return hash.digest('hex');
}

/** Of an open file that must still be the `expected` one at the end. */
export async function descriptorSha256(fs: FileSystem, fd: number, expected: Stats): Promise<string> {
  const digest = await digestOf(fs, fd, expected.size);
  if (digest === undefined || !sameFileIdentity(fs.fstatSync(fd), expected))
    throw new Error('Grok installer changed while hashing');
  return digest;
}

/** Of the program, which must be the `expected` file all the time. `anew` reads it whatever is remembered. */
export async function fileSha256(
  fs: FileSystem,
  file: string,
  expected: Stats,
  { anew = false } = {},
): Promise<string> {
  if (expected.size < 1 || expected.size > BINARY_MAX) throw new Error('Unsafe Grok binary size');
  const { fd, opened } = checkedRegularFile(fs, file, BINARY_MAX, { executable: true });
  try {
    if (!sameFileIdentity(opened, expected)) throw new Error('Grok binary changed before hashing');
    const known = anew ? undefined : _digestPorIdentidad.find(({ status }) => sameFileIdentity(status, opened));
    const digest = known?.digest ?? (await digestOf(fs, fd, opened.size));
    if (digest === undefined) throw new Error('Grok binary read was incomplete');
    verifyStableFile(fs, file, opened, fd);
    if (!known) {
      if (_digestPorIdentidad.length > REMEMBERED_MAX) _digestPorIdentidad.length = 0;
      _digestPorIdentidad.unshift({ status: opened, digest });
    }
    return digest;
  } finally {
    fs.closeSync(fd);
  }
}
