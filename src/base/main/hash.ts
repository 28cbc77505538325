import { createHash } from 'node:crypto';
import { promisify } from 'node:util';
import { MiB } from '../sizes.ts';
import type { FileSystem } from './services.ts';

export function sha256Hex(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

/**
 * Digests the first `size` bytes of an open file in pieces, so that the main loop goes on. Undefined for a shorter one.
 */
export async function sha256OfFile(fs: FileSystem, fd: number, size: number): Promise<string | undefined> {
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
