// The project listing and the name search. Their limits decide only whether a folder is entered, and no link is
// followed. On macOS, entering a protected folder opens a permission window that keeps coming back.
import type { Dirent } from 'node:fs';
import { join } from 'node:path';
import { attemptAsync } from '../../../../base/answer.ts';
import type { FileSystem, Services } from '../../../../base/main/services.ts';
import { esFototeca } from '../../../../base/paths.ts';

const IGNORE = new Set(['node_modules', '.git', 'dist', 'build', '.next', '.cache']);
const SEARCH_SKIP = new Set([...IGNORE, 'Library', 'Applications', '.Trash']);
/** Directly inside the home folder. */
const TCC_PROTEGIDO = new Set(['Desktop', 'Documents', 'Downloads', 'Library']);

const MAX_DEPTH = 6;
const MAX_LISTED = 800;
const MAX_FOUND = 50;

function isProtected(home: string, folder: string, name: string): boolean {
  return esFototeca(name) || (TCC_PROTEGIDO.has(name) && join(folder, name) === join(home, name));
}

export async function visibleEntries(fs: FileSystem, folder: string): Promise<Dirent[]> {
  const entries = await fs.promises.readdir(folder, { withFileTypes: true });
  return entries.filter(({ name }) => !name.startsWith('.'));
}

export const shownName = (entry: Dirent): string => (entry.isDirectory() ? `${entry.name}/` : entry.name);

/** Paths relative to `root`. Rejects when a folder cannot be read. */
export async function listFiles({ fs, folders: { home } }: Services, root: string): Promise<string[]> {
  const listed: string[] = [];

  async function enter(folder: string, prefix: string, depth: number): Promise<void> {
    if (depth > MAX_DEPTH || listed.length > MAX_LISTED) return;
    for (const entry of await visibleEntries(fs, folder)) {
      const { name } = entry;
      if (IGNORE.has(name)) continue;
      const path = prefix + shownName(entry);
      listed.push(path);
      if (entry.isDirectory() && !isProtected(home, folder, name)) await enter(join(folder, name), path, depth + 1);
    }
  }

  await enter(root, '', 0);
  return listed;
}

/** Absolute paths; `omitidas` are the protected folders that it met. The root itself is always searched. */
export async function findMatches({ fs, folders: { home } }: Services, wanted: string, root: string) {
  const query = wanted.toLowerCase();
  const results: string[] = [];
  const omitidas: string[] = [];

  async function enter(folder: string, depth: number): Promise<void> {
    if (depth > MAX_DEPTH || results.length >= MAX_FOUND) return;
    for (const entry of (await attemptAsync(() => visibleEntries(fs, folder))) ?? []) {
      const { name } = entry;
      const skipped = SEARCH_SKIP.has(name);
      if (!skipped && name.toLowerCase().includes(query)) results.push(join(folder, shownName(entry)));
      if (!entry.isDirectory()) continue;
      if (isProtected(home, folder, name)) omitidas.push(join(folder, name));
      else if (!skipped) await enter(join(folder, name), depth + 1);
    }
  }

  await enter(root, 0);
  return { results, omitidas };
}
