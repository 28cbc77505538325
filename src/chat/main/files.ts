import { attemptAsync } from '../../base/answer.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';

const IMAGE_MAX = 64 * MiB;

/** Whether there is something at the path. A test that fails counts as no. */
export async function exists(fs: FileSystem, path: string): Promise<boolean> {
  return (await attemptAsync(() => fs.promises.stat(path))) !== undefined;
}

/** Reads a whole image, off the main loop. Rejects for one that is too big, before any of it is read. */
export async function readImage({ promises, constants }: FileSystem, file: string): Promise<Buffer> {
  // Without O_NONBLOCK, opening a FIFO waits for a writer for ever.
  const handle = await promises.open(file, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    const { size } = await handle.stat();
    if (size > IMAGE_MAX) throw new Error('image too big');
    const bytes = Buffer.allocUnsafe(size);
    for (let filled = 0; filled < size; ) {
      const { bytesRead } = await handle.read(bytes, filled, size - filled, filled);
      if (bytesRead === 0) throw new Error('image could not be read fully');
      filled += bytesRead;
    }
    return bytes;
  } finally {
    await attemptAsync(() => handle.close());
  }
}
