// A workspace may get another folder, and its loops go along.
import { withoutTrailingSlashes } from '../../base/paths.ts';
import { workspacesOn } from '../../workspaces/folder-moves.ts';
import type { LoopPorts } from '../ports.ts';

export interface Move {
  from: string;
  to: string;
}

export function createMoves(workspaces: LoopPorts['workspaces']) {
  /** The folder of each workspace, by its id. */
  const homes = new Map<string, string>();
  const moves = new Map<string, string>();

  const isHome = (folder: string) => workspacesOn(workspaces(), folder).length > 0;

  return {
    isHome,
    /** What has moved since the last call. */
    follow(): Move[] {
      const news: Move[] = [];
      for (const { id, folder } of workspaces()) {
        if (!folder) continue;
        const to = withoutTrailingSlashes(folder);
        const from = homes.get(id) ?? to;
        homes.set(id, to);
        if (from === to) continue;
        // A folder that has a workspace again ends the way, or two moves could lead in a circle.
        moves.delete(to);
        moves.set(from, to);
        if (!isHome(from)) news.push({ from, to });
      }
      return news;
    },
    /** Where the loops of this scope belong now. */
    placeOf(scope: string | null): string | null {
      let place = scope;
      while (place && !isHome(place)) {
        const next = moves.get(withoutTrailingSlashes(place));
        if (!next) break;
        place = next;
      }
      return place;
    },
  };
}

export type Moves = ReturnType<typeof createMoves>;
