import type { Stats } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { isRecord } from '../../base/json.ts';
import { readJsonBounded } from '../../base/main/read.ts';
import { unlessAbsent } from '../../base/main/status.ts';
import { writeFileWhole } from '../../base/main/write.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { FolderState } from '../channels.ts';

/** A deleted folder's inode number goes to the very next folder made; the time of birth tells the two apart. */
interface Identity {
  ino: number;
  /** Absent in entries that were stored as a bare number. */
  birth?: number;
}

const MEMORY_CAP = 8 * MiB;
const PICKER = { title: 'Elige la carpeta del espacio de trabajo', buttonLabel: 'Usar esta carpeta' };

function identityFrom(stored: unknown): Identity | undefined {
  if (typeof stored === 'number') return { ino: stored };
  if (!isRecord(stored) || typeof stored.ino !== 'number') return undefined;
  return { ino: stored.ino, birth: typeof stored.birth === 'number' ? stored.birth : undefined };
}

function isSameFolder(known: Identity | undefined, { ino, birthtimeMs }: Stats): boolean {
  return known?.ino === ino && (known.birth === undefined || known.birth === birthtimeMs);
}

export function registerFolders({ services: { fs }, profile, registry, shell }: MainContext): void {
  const file = join(profile, 'folder-inodes.json');
  let folderInodes: Map<string, Identity> | undefined;

  function loadFolderInodes(): Map<string, Identity> {
    const stored = readJsonBounded(fs, file, MEMORY_CAP);
    const memory = new Map<string, Identity>();
    for (const [path, value] of isRecord(stored) ? Object.entries(stored) : []) {
      const identity = identityFrom(value);
      if (identity) memory.set(path, identity);
    }
    return memory;
  }

  function recordInode(memory: Map<string, Identity>, folder: string, { ino, birthtimeMs }: Stats): void {
    memory.set(folder, { ino, birth: birthtimeMs });
    attempt(() => writeFileWhole(fs, file, JSON.stringify(Object.fromEntries(memory))));
  }

  function followRename(memory: Map<string, Identity>, folder: string): string | undefined {
    const known = memory.get(folder);
    for (const name of known ? fs.readdirSync(dirname(folder)) : []) {
      const path = join(dirname(folder), name);
      const status = attempt(() => fs.statSync(path));
      // A folder that was seen under its own path is some other workspace's.
      if (!status?.isDirectory() || !isSameFolder(known, status) || isSameFolder(memory.get(path), status)) continue;
      memory.delete(folder);
      recordInode(memory, path, status);
      return path;
    }
    return undefined;
  }

  function resolveFolder(folder: string): FolderState {
    if (!folder) return { ok: true, folder };
    folderInodes ??= loadFolderInodes();
    const status = unlessAbsent(() => fs.statSync(folder));
    if (!status) {
      const renamed = followRename(folderInodes, folder);
      return renamed ? { ok: true, folder: renamed, renamed: true } : { ok: false, folder };
    }
    // The page asks whenever the window gains focus: only news is worth a flush.
    const known = folderInodes.get(folder);
    if (known?.birth === undefined || !isSameFolder(known, status)) recordInode(folderInodes, folder, status);
    return { ok: true, folder };
  }

  registry.handle('ws:resolve', (folder) => attempt(() => resolveFolder(folder)) ?? { ok: false, folder });
  registry.handle('ws:pick-folder', async (defaultPath) => {
    const path = await shell.dialogs.pickFolder({ ...PICKER, defaultPath: defaultPath || undefined });
    return path ? { path, name: basename(path) } : null;
  });
}
