// The id of a data root. It travels with the folder, so a root that was moved or renamed is found again by it.
import { dirname, join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { randomHex } from '../../base/ids.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';
import { esFototeca } from '../../base/paths.ts';
import { KiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { type Notebook, readNote, writeNote } from './notes.ts';
import { zuvPaths } from './root.ts';

export const ID_CAP = 4 * KiB;
const SEARCH_DEPTH = 3;
const FOLDERS_PER_BASE = 4001;
const USUAL_PLACES = ['Documents', 'Desktop', 'Sync', 'Downloads'];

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

/** The id that lies in a folder, or empty. */
export const idOf = (fs: FileSystem, root: string) => readNote(fs, rootIdFile(root), ID_CAP);

/** The root's id, which is made when there is none. Empty when it could not be written. */
export function ensureRootId(fs: FileSystem, root: string): string {
  const known = idOf(fs, root);
  if (known) return known;
  const id = `zuv-${randomHex(12)}`;
  return writeNote(fs, rootIdFile(root), id) ? id : '';
}

export function rememberRootId({ services: { fs }, profile }: MainContext, root: string): void {
  const id = ensureRootId(fs, root);
  if (!id) return;
  writeNote(fs, lastRootIdPath(profile), id);
  // Last, so that an id is never taken for that of a root in which it was not seen.
  writeNote(fs, knownRootPath(profile), root);
}

export function lastRootId({ services: { fs }, profile }: Notebook): string {
  return readNote(fs, lastRootIdPath(profile), ID_CAP);
}

function mayHoldRoot(name: string): boolean {
  return !name.startsWith('.') && name !== 'node_modules' && name !== 'Library' && !esFototeca(name);
}

/** Walks the folders below one, depth first. No link is followed, so no folder comes twice. */
function* foldersFrom(fs: FileSystem, folder: string, depth = 0): Generator<string> {
  yield folder;
  if (depth === SEARCH_DEPTH) return;
  for (const entry of attempt(() => fs.readdirSync(folder, { withFileTypes: true })) ?? []) {
    if (entry.isDirectory() && mayHoldRoot(entry.name)) yield* foldersFrom(fs, join(folder, entry.name), depth + 1);
  }
}

/** The first folder with that id near the old path or in the usual places; empty when there is none. */
export function findMovedRoot({ fs, folders: { home } }: Services, oldPath: string, id: string): string {
  if (!id) return '';
  const inHome = home ? [...USUAL_PLACES.map((name) => join(home, name)), home] : [];
  for (const base of new Set(oldPath ? [dirname(oldPath), ...inHome] : inHome)) {
    let examined = 0;
    for (const folder of foldersFrom(fs, base)) {
      if (idOf(fs, folder) === id) return folder;
      if (++examined === FOLDERS_PER_BASE) break;
    }
  }
  return '';
}
