import { isBelow } from '../base/paths.ts';

/** Never the root itself: deleting such a workspace with its files would wipe the vault, the history and every project. */
export function isInsideZuvRoot(path: string | null | undefined, root: string | null | undefined): boolean {
  return isBelow(path ?? '', root ?? '');
}
