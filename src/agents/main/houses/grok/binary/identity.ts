// Whether two looks at a path saw the same, unchanged file.
import type { Stats } from 'node:fs';
import { attempt } from '../../../../../base/answer.ts';
import type { FileSystem } from '../../../../../base/main/services.ts';

const binaryFields = ({ dev, ino, size, uid, mode, mtimeMs }: Stats) => [dev, ino, size, uid, mode, mtimeMs];

/** The file's identity. Empty when the system does not tell all of it. */
export function claveIdentidad(status: Stats): string {
  const fields = [...binaryFields(status), status.ctimeMs];
  return fields.every(Number.isFinite) ? fields.join(':') : '';
}

/** Whether it is the same file, but for the change time, which a new hard link moves. */
export function sameBinaryIdentity(a: Stats, b: Stats): boolean {
  return binaryFields(a).join() === binaryFields(b).join();
}

/**
 * Which identities are one file that only got or lost a name here. Agents start and end while the program is read for
 * another one, and each has a link of its own.
 */
const lineages = new Map<string, symbol>();
const LINEAGES_MAX = 1000;

export function sameFileIdentity(a: Stats, b: Stats): boolean {
  const [first, second] = [claveIdentidad(a), claveIdentidad(b)];
  if (first === second) return first !== '';
  const lineage = lineages.get(first);
  return lineage !== undefined && lineage === lineages.get(second);
}

function noteRenamed(before: Stats, after: Stats): void {
  if (!sameBinaryIdentity(before, after)) return;
  const lineage = lineages.get(claveIdentidad(before)) ?? Symbol();
  for (const status of [before, after]) {
    lineages.delete(claveIdentidad(status));
    lineages.set(claveIdentidad(status), lineage);
  }
  for (const oldest of lineages.keys()) {
    if (lineages.size <= LINEAGES_MAX) break;
    lineages.delete(oldest);
  }
}

/** Takes a step that gives or takes names of these files. It counts as no change of theirs. */
function changingNames(fs: FileSystem, files: string[], step: () => void): void {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = fs.constants;
  const opened = files.flatMap((file) => attempt(() => fs.openSync(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)) ?? []);
  try {
    const before = opened.map((fd) => fs.fstatSync(fd));
    step();
    for (const [index, fd] of opened.entries()) noteRenamed(before[index] as Stats, fs.fstatSync(fd));
  } finally {
    for (const fd of opened) fs.closeSync(fd);
  }
}

export function linkBinary(fs: FileSystem, file: string, link: string): void {
  changingNames(fs, [file], () => fs.linkSync(file, link));
}

/** Moves the file over whatever has the new name. */
export function moveBinary(fs: FileSystem, file: string, target: string): void {
  changingNames(fs, [file, target], () => fs.renameSync(file, target));
}

export function removeBinary(fs: FileSystem, file: string): void {
  changingNames(fs, [file], () => fs.rmSync(file, { force: true }));
}
