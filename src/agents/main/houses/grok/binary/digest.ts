// SHA-256 of the program, which is well over a hundred megabytes: read in pieces, and remembered while it is untouched.
import type { Stats } from 'node:fs';
import { sha256OfFile } from '../../../../../base/main/hash.ts';
import type { FileSystem } from '../../../../../base/main/services.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { checkedRegularFile, verifyStableFile } from './checked-file.ts';
import { sameFileIdentity } from './identity.ts';

const BINARY_MAX = 256 * MiB;
const REMEMBERED_MAX = 32;

/** The digests that are remembered for all providers, the newest first. */
const _digestPorIdentidad: { status: Stats; digest: string }[] = [];

/** The digest of an open file, which must still be the `expected` one at the end. */
export async function descriptorSha256(fs: FileSystem, fd: number, expected: Stats): Promise<string> {
  const digest = await sha256OfFile(fs, fd, expected.size);
  if (digest === undefined || !sameFileIdentity(fs.fstatSync(fd), expected))
    throw new Error('Grok installer changed while hashing');
  return digest;
}

/** The digest of the program, which must stay the `expected` file. `anew` reads it whatever is remembered. */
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
    const digest = known?.digest ?? (await sha256OfFile(fs, fd, opened.size));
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
