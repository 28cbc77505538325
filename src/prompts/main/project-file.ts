// Texts of a project go into an agent's arguments, which every user of this computer can see, and to its provider. A
// project that was downloaded may hold a link to a private key under any name.
import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { readFileBounded } from '../../base/main/read.ts';
import { realPathOf } from '../../base/main/real-path.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { statusOf } from '../../base/main/status.ts';
import { writeFileWhole } from '../../base/main/write.ts';
import { isBelow } from '../../base/paths.ts';
import { MiB } from '../../base/sizes.ts';

const FILE_CAP = 8 * MiB;
/** An editor that replaces the file between two looks at it makes the second one find another. */
const TRIES = 3;

/** Whether the opened file lies in the folder. Whatever has become of its path since, the descriptor stays with it. */
function liesIn(fs: FileSystem, folder: string, path: string, fd: number): boolean {
  const real = fs.realpathSync(path);
  const [opened, found] = [fs.fstatSync(fd), fs.lstatSync(real)];
  return opened.dev === found.dev && opened.ino === found.ino && isBelow(real, fs.realpathSync(folder));
}

function readOnce(fs: FileSystem, folder: string, path: string): string | undefined {
  // Without O_NONBLOCK, opening a FIFO waits for a writer for ever.
  const fd = fs.openSync(path, fs.constants.O_RDONLY | fs.constants.O_NONBLOCK);
  try {
    if (!liesIn(fs, folder, path, fd)) return undefined;
    const read = readFileBounded(fs, `/dev/fd/${fd}`, FILE_CAP);
    return read.ok ? read.text : undefined;
  } finally {
    attempt(() => fs.closeSync(fd));
  }
}

/** The same for a path below the folder: null for one that is there and cannot be read, undefined for none. */
export function readInside(fs: FileSystem, folder: string, path: string): string | null | undefined {
  for (let tried = 0; tried < TRIES; tried++) {
    const text = attempt(() => readOnce(fs, folder, path));
    if (text !== undefined) return text;
  }
  try {
    return statusOf(fs, path) && null;
  } catch {
    return null;
  }
}

/** The text of a regular file that really lies in the folder, also behind a link that stays inside. Never throws. */
export function readProjectFile(fs: FileSystem, folder: string, name: string): string | undefined {
  return readInside(fs, folder, join(folder, name)) ?? undefined;
}

/**
 * Replaces the text of such a file whole, or makes it; behind a link, where the link leads. Throws on failure, also for
 * a path that leads out of the folder.
 */
export function writeInside(fs: FileSystem, folder: string, path: string, text: string): void {
  const real = realPathOf(fs, path);
  if (!isBelow(real, fs.realpathSync(folder))) throw new Error(`${path} leads out of ${folder}`);
  writeFileWhole(fs, real, text, statusOf(fs, real)?.mode);
}
