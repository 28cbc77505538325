import { randomToken } from './gateway/sessions.ts';

export const HANDLES_MAX = 10_000;

/** Keeps what a browser says in place of a path. A path that is asked for again keeps its handle. */
export function createHandles(limit = HANDLES_MAX) {
  /** The paths by their handles. The one asked for longest ago is the first. */
  const paths = new Map<string, string>();
  const ids = new Map<string, string>();

  return {
    pathOf: (id: unknown) => paths.get(id as string),

    issue(path: string): string {
      const id = ids.get(path) ?? randomToken();
      paths.delete(id);
      paths.set(id, path);
      ids.set(path, id);
      for (const [oldest, left] of paths) {
        if (paths.size <= limit) break;
        paths.delete(oldest);
        ids.delete(left);
      }
      return id;
    },
  };
}
