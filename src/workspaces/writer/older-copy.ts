// What the user reads of an older copy that lies in the data root: he has restored a backup there, or a sync client has brought
// the file late. Both look the same, and what was written since stays.
import { parseJsonList } from '../../base/json.ts';
import { APP_NAME } from '../../base/product.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import { linesFor, shortName } from '../../ui/names.ts';
import type { Workspace } from '../records.ts';

/** The key of what the user was told of older copies. */
export const TOLD = 'copiasContadas';
/** Room for all that was ever on a large board. */
const MOST_TOLD = 5000;
const MOST_NAMES = 6;

/** Whether there is something among these that he was not told of. From now on he was: the same file may come over and over. */
export function isNews(storage: KeyValueStorage, ids: string[]): boolean {
  const told = new Set<unknown>(parseJsonList(readStored(storage, TOLD)));
  const news = ids.filter((id) => !told.has(id));
  if (news.length > 0) writeStored(storage, TOLD, JSON.stringify([...told, ...news].slice(-MOST_TOLD)));
  return news.length > 0;
}

export const named = (names: string[]) =>
  linesFor(
    names.map((name) => `«${shortName(name)}»`),
    MOST_NAMES,
  )
    .join(', ')
    .replace(/, (y \d+ más)$/, ' $1');

/** Names the workspaces, and the way back for those that have a folder of their own. */
export function deletedWorkspacesNotice(missed: Pick<Workspace, 'name' | 'folder'>[]): string {
  const names = named(missed.map(({ name }) => name));
  const which = missed.every(({ folder }) => folder) ? 'los recuperas' : 'los que tienen carpeta propia los recuperas';
  return [
    `En tu carpeta de ${APP_NAME} había una copia más antigua, con espacios que borraste después: ${names}.`,
    missed.some(({ folder }) => folder) &&
      `Si has restaurado una copia de seguridad, ${which} con «Nuevo espacio de trabajo», eligiendo allí su carpeta.`,
  ]
    .filter(Boolean)
    .join(' ');
}
