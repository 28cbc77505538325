import { isBelow } from '../base/paths.ts';

/**
 * Whether a path lies in the data root. The root itself does not: deleting such a workspace with its files would wipe
 * the vault, the history and every project.
 */
export function isInsideZuvRoot(path: string | null | undefined, root: string | null | undefined): boolean {
  return isBelow(path ?? '', root ?? '');
}
