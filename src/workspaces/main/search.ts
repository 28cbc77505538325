// Finds a data root that is not at its place any more, by its id. A backup is a copy of the folder and has the same id.
import { dirname, join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { recordsOf } from '../../base/json.ts';
import { readJsonBounded } from '../../base/main/read.ts';
import { realPathOf } from '../../base/main/real-path.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';
import { esFototeca } from '../../base/paths.ts';
import { MiB } from '../../base/sizes.ts';
import type { FoundRoot } from './lost.ts';
import { zuvPaths } from './root.ts';
import { idOf } from './root-id.ts';

const SEARCH_DEPTH = 3;
const FOLDERS_PER_BASE = 4001;
const USUAL_PLACES = ['Documents', 'Desktop', 'Sync', 'Downloads'];
const CHATS_CAP = 192 * MiB;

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

/** All folders with that id near the old path and in the usual places, each once. */
export function findRoots({ fs, folders: { home } }: Services, oldPath: string, id: string): string[] {
  if (!id) return [];
  const inHome = home ? [...USUAL_PLACES.map((name) => join(home, name)), home] : [];
  const found = new Map<string, string>();
  for (const base of new Set(oldPath ? [dirname(oldPath), ...inHome] : inHome)) {
    let examined = 0;
    for (const folder of foldersFrom(fs, base)) {
      const real = idOf(fs, folder) === id && realPathOf(fs, folder);
      if (real && !found.has(real)) found.set(real, folder);
      if (++examined === FOLDERS_PER_BASE) break;
    }
  }
  return [...found.values()];
}

/** What tells a user which of several roots is his latest. The times of the files do not: a copy has its own. */
export function describeRoot(fs: FileSystem, path: string): FoundRoot {
  const stored = readJsonBounded(fs, zuvPaths(path).conv, CHATS_CAP);
  const times = recordsOf(stored).map(({ updatedAt }) => Number(updatedAt) || 0);
  const lastChatAt = times.reduce((newest, time) => Math.max(newest, time), 0);
  return lastChatAt ? { path, lastChatAt } : { path };
}
