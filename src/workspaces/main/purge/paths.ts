import { isAbsolute, join, resolve } from 'node:path';
import { attempt, codeOf } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { isAbsence, statusOf } from '../../../base/main/status.ts';
import { isAtOrBelow, isBelow } from '../../../base/paths.ts';
import { mayLeadTo, projectNames } from '../links/names.ts';
import { zuvPaths } from '../root.ts';
import { orRefuse, PurgeRefusal } from './failure.ts';

const LINKED_ROOT = 'la carpeta de datos tiene un enlace simbólico en su ruta';
const NOT_OURS_TO_LIST = ['EACCES', 'EPERM'];

/** Whether a path lies at or inside the folder, by its text or by where it really leads. */
export function wsDentroR(fs: FileSystem, path: string, folder: string): boolean {
  if (!isAbsolute(path)) return false;
  return isAtOrBelow(resolve(path), folder) || isAtOrBelow(attempt(() => fs.realpathSync(path)) ?? '', folder);
}

function subfoldersOf(fs: FileSystem, folder: string): string[] {
  try {
    const entries = fs.readdirSync(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
  } catch (failure) {
    if (isAbsence(failure) || NOT_OURS_TO_LIST.includes(codeOf(failure) ?? '')) return [];
    throw failure;
  }
}

/** The folders below `from` whose project has that name: "my app", "my_app" and "my/app" share one. */
export function foldersNamed(fs: FileSystem, name: string, from: string): string[] {
  return subfoldersOf(fs, from).flatMap((folder) => {
    if (projectNames(folder).includes(name)) return [folder];
    return mayLeadTo(folder, name) ? foldersNamed(fs, name, folder) : [];
  });
}

/** Why that folder is never purged from that root; undefined when it may be. */
export function entryRefusal(fs: FileSystem, root: string, folder: string): string | undefined {
  const realRoot = attempt(() => fs.realpathSync(root)) ?? resolve(root);
  const resolved = resolve(folder);
  if (resolved === realRoot) return 'is_root';
  const allowed = resolved === folder && isBelow(folder, realRoot) && !isAtOrBelow(folder, zuvPaths(realRoot).data);
  if (!allowed) return 'esa carpeta no se borra desde aquí';
  return realRoot === resolve(root) ? undefined : LINKED_ROOT;
}

/** Refuses when moving the folder could reach, through a link, something outside the root. */
export function wsCarpetaSegura(fs: FileSystem, root: string, folder: string): void {
  if (orRefuse('no se pudo comprobar la carpeta de datos', () => fs.realpathSync(root)) !== root) {
    throw new PurgeRefusal(LINKED_ROOT);
  }
  const safe = orRefuse('no se pudo comprobar la carpeta', () => {
    const status = statusOf(fs, folder);
    return !status || (status.isDirectory() && fs.realpathSync(folder) === folder);
  });
  if (!safe) throw new PurgeRefusal('esa carpeta tiene un enlace simbólico en su ruta: no se borra');
}
