// Texts of a project go to its agents' providers. One that was downloaded may hold a link to a private key under any
// name.
import { dirname, join, resolve } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { readFileBufBounded } from '../../base/main/read.ts';
import { leadsInto, realPathOf } from '../../base/main/real-path.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { existingRealPath, statusOf } from '../../base/main/status.ts';
import { writeFileWhole } from '../../base/main/write.ts';
import { MiB } from '../../base/sizes.ts';

const FILE_CAP = 8 * MiB;
/** How often a file is tried. An editor that replaces it between two looks at it makes the second one find another. */
const TRIES = 3;

/** Whether the opened file lies in the folder. Whatever has become of its path since, the descriptor stays with it. */
function liesIn(fs: FileSystem, folder: string, path: string, fd: number): boolean {
  const real = fs.realpathSync(path);
  const [opened, found] = [fs.fstatSync(fd), fs.lstatSync(real)];
  return opened.dev === found.dev && opened.ino === found.ino && leadsInto(fs, real, folder);
}

/**
 * Whether the path is a link to a file inside that is not here now, such as one that came with another branch of the
 * project.
 */
function leadsToNothingInside(fs: FileSystem, folder: string, path: string): boolean {
  if (!statusOf(fs, path)?.isSymbolicLink() || existingRealPath(fs, path)) return false;
  return leadsInto(fs, resolve(dirname(path), fs.readlinkSync(path)), folder);
}

function readOnce(fs: FileSystem, folder: string, path: string, isStrict: boolean): string | undefined {
  // Without O_NONBLOCK, opening a FIFO waits for a writer for ever.
  const fd = fs.openSync(path, fs.constants.O_RDONLY | fs.constants.O_NONBLOCK);
  try {
    if (!liesIn(fs, folder, path, fd)) return undefined;
    const bytes = readFileBufBounded(fs, `/dev/fd/${fd}`, FILE_CAP);
    return bytes ? new TextDecoder('utf-8', { fatal: isStrict, ignoreBOM: true }).decode(bytes) : undefined;
  } finally {
    attempt(() => fs.closeSync(fd));
  }
}

/**
 * The text of a file that really lies below the folder: null for one that is there and cannot be read, undefined for
 * none. `isStrict` also refuses a text in another encoding.
 */
export function readInside(fs: FileSystem, folder: string, path: string, isStrict = false): string | null | undefined {
  for (let tried = 0; tried < TRIES; tried++) {
    const text = attempt(() => readOnce(fs, folder, path, isStrict));
    if (text !== undefined) return text;
  }
  try {
    if (!statusOf(fs, path)) return undefined;
    return leadsToNothingInside(fs, folder, path) ? '' : null;
  } catch {
    return null;
  }
}

/** The text of a regular file that really lies in the folder, also behind a link that stays inside. Never throws. */
export function readProjectFile(fs: FileSystem, folder: string, name: string): string | undefined {
  return readInside(fs, folder, join(folder, name)) ?? undefined;
}

/**
 * Replaces the text of such a file whole, or makes it; behind a link, where the link leads. A link to nothing gives way
 * to the file. Throws on failure, also for a path that leads out of the folder.
 */
export function writeInside(fs: FileSystem, folder: string, path: string, text: string): void {
  const real = realPathOf(fs, path);
  if (!leadsInto(fs, real, folder)) throw new Error(`${path} leads out of ${folder}`);
  if (Buffer.byteLength(text) > FILE_CAP) throw new Error('The text is too long to be read again');
  const status = statusOf(fs, real);
  writeFileWhole(fs, real, text, status?.isFile() ? status.mode : undefined);
}
