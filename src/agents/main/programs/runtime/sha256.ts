import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';
import { MiB } from '../../../../base/sizes.ts';

/** Of the whole file, read in pieces so that the main loop goes on. The handle stays open. */
export async function sha256OfFile(file: FileHandle): Promise<string> {
  const hash = createHash('sha256');
  const piece = Buffer.allocUnsafe(MiB);
  for (let at = 0; ; ) {
    const { bytesRead } = await file.read(piece, 0, piece.length, at);
    if (bytesRead === 0) return hash.digest('hex');
    hash.update(piece.subarray(0, bytesRead));
    at += bytesRead;
  }
}
