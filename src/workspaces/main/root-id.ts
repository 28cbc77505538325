// The id of a data root. It travels with the folder, so a root that was moved or renamed is found again by it.
import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { randomHex } from '../../base/ids.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { KiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { type Notebook, POINTER_CAP, readNote, writeNote } from './notes.ts';
import { zuvPaths } from './root.ts';

export const ID_CAP = 4 * KiB;

export const rootIdFile = (root: string) => join(zuvPaths(root).data, 'root-id');

/** The file with the time at which the local platform prepared the folder as a root. */
export const localMarkerFile = (root: string) => join(zuvPaths(root).data, 'mac-2745-root');

/** The file with the page's state that came with an export copy, which has no id. */
export const exportedStateFile = (root: string) => join(zuvPaths(root).data, 'zuv-state.json');

/** The file with the page's state of a root that is not in use. `of`: when a copy was exported, "" for other roots. */
export const keptStateFile = (profile: string, of: string) =>
  join(profile, `zuv-root-state${of && `-${encodeURIComponent(of)}`}.json`);

export const lastRootIdPath = (profile: string) => join(profile, 'zuv-root-id');

/** The file with the path of the root in which the last id was seen. */
export const knownRootPath = (profile: string) => join(profile, 'zuv-root-known');

/** The file that tells the folder in which the last id was seen from a copy of it. */
export const knownFolderPath = (profile: string) => join(profile, 'zuv-root-folder');

/** What a folder keeps when it is renamed, and no copy has. */
function identityOf(fs: FileSystem, folder: string): string {
  const status = attempt(() => fs.statSync(folder));
  return status ? `${status.ino} ${status.birthtimeMs}` : '';
}

/** Whether this is the very folder that was the root, not a copy. True also when no start has noted that yet. */
export function isKnownFolder({ services: { fs }, profile }: Notebook, folder: string): boolean {
  const known = readNote(fs, knownFolderPath(profile), ID_CAP);
  return !known || known === identityOf(fs, folder);
}

/** The id that lies in a folder, or empty. */
export const idOf = (fs: FileSystem, root: string) => readNote(fs, rootIdFile(root), ID_CAP);

/** The root's id. When there is none it gets the given one, else a new one. Empty when that could not be written. */
export function ensureRootId(fs: FileSystem, root: string, lastId = ''): string {
  const known = idOf(fs, root);
  if (known) return known;
  const id = lastId || `zuv-${randomHex(12)}`;
  return writeNote(fs, rootIdFile(root), id) ? id : '';
}

export function rememberRootId(context: MainContext, root: string): void {
  const { services, profile } = context;
  const { fs } = services;
  const isSameRoot = readNote(fs, knownRootPath(profile), POINTER_CAP) === root;
  const id = ensureRootId(fs, root, isSameRoot ? lastRootId(context) : '');
  if (!id) return;
  writeNote(fs, lastRootIdPath(profile), id);
  writeNote(fs, knownFolderPath(profile), identityOf(fs, root));
  // Last, so that an id is never taken for that of a root in which it was not seen.
  writeNote(fs, knownRootPath(profile), root);
}

export function lastRootId({ services: { fs }, profile }: Notebook): string {
  return readNote(fs, lastRootIdPath(profile), ID_CAP);
}
