// Looks at paths before a move or a deletion. One that cannot be examined is not absent: other failures throw.
import type { Stats } from 'node:fs';
import { codeOf } from '../answer.ts';
import type { FileSystem } from './services.ts';

/** Whether there is no such entry, or something on the way to it is not a folder. */
export function isAbsence(failure: unknown): boolean {
  return codeOf(failure) === 'ENOENT' || codeOf(failure) === 'ENOTDIR';
}

export function unlessAbsent<T>(step: () => T): T | undefined {
  try {
    return step();
  } catch (failure) {
    if (isAbsence(failure)) return undefined;
    throw failure;
  }
}

export async function unlessAbsentAsync<T>(step: () => Promise<T>): Promise<T | undefined> {
  try {
    return await step();
  } catch (failure) {
    if (isAbsence(failure)) return undefined;
    throw failure;
  }
}

/** The status of the entry itself, also when it is a link. Undefined when there is none. */
export function statusOf(fs: FileSystem, path: string): Stats | undefined {
  return unlessAbsent(() => fs.lstatSync(path));
}

/** Where a path really leads. Undefined also for a link that leads nowhere. */
export function existingRealPath(fs: FileSystem, path: string): string | undefined {
  return unlessAbsent(() => fs.realpathSync(path));
}

/** A text that changes when the file is replaced, touched or resized; empty for none. */
export function changeMarkOf(status: Stats | undefined): string {
  return status ? [status.ino, status.mtimeMs, status.ctimeMs, status.size].join(':') : '';
}
