// A file's content as a list of buffers, which is never joined: that alone would hold up the loop.
import type { FileHandle } from 'node:fs/promises';
import { withOpenFile } from '../../base/main/open-file.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';

const CHUNK = 2 * MiB;

export const sizeOf = (pieces: Buffer[]) => pieces.reduce((sum, { length }) => sum + length, 0);

export async function writePieces(handle: FileHandle, pieces: Buffer[]): Promise<void> {
  const { bytesWritten } = await handle.writev(pieces);
  // A disk that fills up in the middle reports no failure. The rest is offered again to get the reason.
  let offset = 0;
  for (const piece of pieces) {
    if (offset + piece.length > bytesWritten)
      await handle.writeFile(piece.subarray(Math.max(0, bytesWritten - offset)));
    offset += piece.length;
  }
}

/** Reads as many bytes as go at once, to their place in the buffer. Answers how many there were. */
export async function readFilePiece(handle: FileHandle, bytes: Buffer, at: number): Promise<number> {
  return (await handle.read(bytes, at, Math.min(CHUNK, bytes.length - at), at)).bytesRead;
}

/** Reads the last few bytes as text. Throws when the file cannot be read. */
export function readEnd(fs: FileSystem, file: string, size: number): string {
  const bytes = Buffer.alloc(Math.min(size, 16));
  const fd = fs.openSync(file, fs.constants.O_RDONLY | fs.constants.O_NONBLOCK);
  try {
    fs.readSync(fd, bytes, 0, bytes.length, size - bytes.length);
  } finally {
    fs.closeSync(fd);
  }
  return bytes.toString('latin1');
}

export function holdsBytes(pieces: Buffer[], bytes: Buffer): boolean {
  let at = 0;
  for (const piece of pieces) {
    if (at + piece.length > bytes.length || piece.compare(bytes, at, at + piece.length) !== 0) return false;
    at += piece.length;
  }
  return at === bytes.length;
}

async function reads(handle: FileHandle, pieces: Buffer[], size: number): Promise<boolean> {
  const chunk = Buffer.allocUnsafe(Math.min(size, CHUNK));
  let unread = chunk.subarray(0, 0);
  for (const piece of pieces) {
    for (let done = 0; done < piece.length; ) {
      if (unread.length === 0) unread = chunk.subarray(0, (await handle.read(chunk, 0, chunk.length, null)).bytesRead);
      const length = Math.min(unread.length, piece.length - done);
      if (length === 0 || unread.compare(piece, done, done + length, 0, length) !== 0) return false;
      unread = unread.subarray(length);
      done += length;
    }
  }
  return true;
}

/** Whether the file consists of exactly these bytes. Rejects when it cannot be read. */
export const fileHolds = (fs: FileSystem, file: string, pieces: Buffer[]): Promise<boolean> =>
  withOpenFile(fs, file, async (handle) => {
    const status = await handle.stat();
    return status.isFile() && status.size === sizeOf(pieces) && (await reads(handle, pieces, status.size));
  });
