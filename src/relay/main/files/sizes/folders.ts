/** How many folders are kept for a root. */
export const MAX = 200_000;

/** A folder's path below the root, empty for the root itself, and its bytes. */
export type FolderSize = [path: string, bytes: number];

/** Whether a folder's size may be shown: nothing hidden is listed. */
export const isListed = (path: string) =>
  path === '' || path.split('/').every((name) => name !== '' && !name.startsWith('.'));

export const isSize = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

/** The sizes of a root's folders. When there are too many, those that a listing shows first stay. */
export function createFolderSizes(max = MAX) {
  const map = new Map<string, number>();
  const byDepth: string[][] = [];

  function makeRoom(depth: number): boolean {
    while (byDepth.length > 0 && byDepth.at(-1)?.length === 0) byDepth.pop();
    if (byDepth.length - 1 <= depth) return false;
    map.delete(byDepth.at(-1)?.pop() ?? '');
    return true;
  }

  return {
    map: map as ReadonlyMap<string, number>,
    add(path: string, bytes: number): void {
      if (map.has(path)) return;
      const depth = path === '' ? 0 : path.split('/').length;
      if (map.size >= max && !makeRoom(depth)) return;
      while (byDepth.length <= depth) byDepth.push([]);
      byDepth[depth]?.push(path);
      map.set(path, bytes);
    },
    /** All sizes, of the shallowest folders first. */
    *entries(): Generator<FolderSize> {
      for (const paths of byDepth) for (const path of paths) yield [path, map.get(path) ?? 0];
    },
  };
}

export type FolderSizes = ReturnType<typeof createFolderSizes>;
