import { basename, dirname, join, resolve } from 'node:path';
import { attempt } from '../answer.ts';
import { isBelow } from '../paths.ts';
import type { FileSystem } from './services.ts';

/** Resolves the links of a path as far as it exists, and leaves the rest as it stands. */
export function realPathOf(fs: FileSystem, path: string): string {
  const absolute = resolve(path);
  const real = attempt(() => fs.realpathSync.native(absolute));
  if (real !== undefined || dirname(absolute) === absolute) return real ?? absolute;
  return join(realPathOf(fs, dirname(absolute)), basename(absolute));
}

/**
 * Whether a path really lies in a folder, or will once it is made. A project that was downloaded may bring links that
 * lead out of it. Throws when there is no such folder.
 */
export function leadsInto(fs: FileSystem, path: string, folder: string): boolean {
  return isBelow(realPathOf(fs, path), fs.realpathSync.native(folder));
}

/** The path in a form for comparing only: the volumes of macOS ignore case, and how an accent is composed. */
export function comparablePath(fs: FileSystem, path: string): string {
  return realPathOf(fs, path).normalize('NFC').toLowerCase();
}
