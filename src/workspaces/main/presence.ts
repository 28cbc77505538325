import type { MainContext } from '../../bridge/main/context.ts';
import { readNote } from './notes.ts';
import { dataRoot } from './root.ts';
import { ID_CAP, rootIdFile } from './root-id.ts';

/**
 * False while the data root is away, as with a drive that is not plugged in: its mount point is then an empty folder,
 * in which nothing may be written or created. A root without an id cannot be told from its mount point.
 */
export function rootIsThere({ services: { fs } }: Pick<MainContext, 'services'>): boolean {
  const { zuvRootPath, rootId } = dataRoot;
  return !zuvRootPath || !rootId || readNote(fs, rootIdFile(zuvRootPath), ID_CAP) === rootId;
}
