import { parseJson, recordOf } from '../base/json.ts';
import { workspacesOn } from './folder-moves.ts';
import { parseWorkspaces, workspacesText } from './list.ts';
import type { LayoutKeys } from './records.ts';

interface Unlisted {
  /** The same object when no workspace was on the folder. */
  keys: LayoutKeys;
  names: string[];
}

/** Takes the workspaces on a folder out of a stored layout, so that no merge with an older one brings them back. */
export function unlistFolder(keys: LayoutKeys, folder: string, deletedAt: number): Unlisted {
  const list = parseWorkspaces(keys.workspaces);
  const deleted = workspacesOn(list, folder);
  if (deleted.length === 0) return { keys, names: [] };
  const tombstones = { ...recordOf(parseJson(keys.wsBorrados)) };
  for (const { id } of deleted) tombstones[id] = deletedAt;
  const workspaces = workspacesText(list.filter((workspace) => !deleted.includes(workspace)));
  return {
    keys: { ...keys, workspaces, wsBorrados: JSON.stringify(tombstones) },
    names: deleted.map(({ name }) => name),
  };
}
