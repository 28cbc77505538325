import { isBelow } from '../base/paths.ts';
import type { FolderQuestion } from './channels.ts';

export const FOLDER_TAKEN = 'Esa carpeta ya es un espacio de trabajo.';

/**
 * The question for a new workspace's folder. The picker opens in the data root, which is no workspace's folder itself.
 */
export const FOR_NEW_WORKSPACE: FolderQuestion = {
  title: 'Carpeta del nuevo espacio de trabajo',
  newFolder: 'Nuevo espacio',
  forWorkspace: true,
};

/**
 * Whether a path lies in the data root. The root itself does not: deleting such a workspace with its files would wipe
 * the vault, the history and every project.
 */
export function isInsideZuvRoot(path: string | null | undefined, root: string | null | undefined): boolean {
  return isBelow(path ?? '', root ?? '');
}
