// What tells a data root from any other folder.
import { join } from 'node:path';
import type { FileSystem } from '../../base/main/services.ts';
import { zuvPaths } from './root.ts';
import { exportedStateFile, idOf, localMarkerFile, rootIdFile } from './root-id.ts';

export const DATA_FILES = ['vault.enc', 'conversations.json', 'kanban.json', 'vault-keys.json'];

/**
 * Whether a folder holds any of a root's files. A root of an older version and an export copy have no id, and a power
 * cut may empty its file, but they have these.
 */
export function holdsWork(fs: FileSystem, root: string): boolean {
  const stores = DATA_FILES.map((name) => join(zuvPaths(root).data, name));
  return [...stores, rootIdFile(root), exportedStateFile(root), localMarkerFile(root)].some((file) =>
    fs.existsSync(file),
  );
}

export const isDataRoot = (fs: FileSystem, folder: string) => idOf(fs, folder) !== '' || holdsWork(fs, folder);
