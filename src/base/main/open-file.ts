import type { PathLike } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { attemptAsync } from '../answer.ts';
import type { FileSystem } from './services.ts';

/** Opens a file to read, for as long as `use` takes. `flags` are further ones, such as O_NOFOLLOW. */
export async function withOpenFile<T>(
  { promises, constants }: FileSystem,
  path: PathLike,
  use: (file: FileHandle) => Promise<T>,
  flags = 0,
): Promise<T> {
  // Without O_NONBLOCK, opening a FIFO waits for a writer for ever.
  const file = await promises.open(path, constants.O_RDONLY | constants.O_NONBLOCK | flags);
  try {
    return await use(file);
  } finally {
    await attemptAsync(() => file.close());
  }
}

/** Fills the chunk from the file. It answers fewer bytes only at the file's end. */
export async function fill(file: FileHandle, chunk: Buffer, at = 0): Promise<Buffer> {
  let filled = 0;
  while (filled < chunk.length) {
    const { bytesRead } = await file.read(chunk, filled, chunk.length - filled, at + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return chunk.subarray(0, filled);
}
