import { attemptAsync } from '../../base/answer.ts';
import { fill, withOpenFile } from '../../base/main/open-file.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';

const IMAGE_MAX = 64 * MiB;

/** Whether there is something at the path. A test that fails counts as no. */
export async function exists(fs: FileSystem, path: string): Promise<boolean> {
  return (await attemptAsync(() => fs.promises.stat(path))) !== undefined;
}

/** Reads a whole image, off the main loop. Rejects for one that is too big, before any of it is read. */
export function readImage(fs: FileSystem, path: string): Promise<Buffer> {
  return withOpenFile(fs, path, async (file) => {
    const { size } = await file.stat();
    if (size > IMAGE_MAX) throw new Error('image too big');
    const bytes = await fill(file, Buffer.allocUnsafe(size));
    if (bytes.length < size) throw new Error('image could not be read fully');
    return bytes;
  });
}
