// A workspace's folder changes, and its chats, which name that folder, go with it.
import { isBelow, withoutTrailingSlashes } from '../base/paths.ts';
import type { Workspace } from './records.ts';

const isSamePath = (one: string | null | undefined, other: string) =>
  typeof one === 'string' && withoutTrailingSlashes(one) === withoutTrailingSlashes(other);

export const workspacesOn = (list: Workspace[], folder: string) =>
  list.filter((workspace) => isSamePath(workspace.folder, folder));

export function formerFoldersOf({ formerFolders }: Workspace): string[] {
  return Array.isArray(formerFolders) ? formerFolders.filter((folder) => typeof folder === 'string') : [];
}

export function setFolder(workspace: Workspace, folder: string): void {
  if (workspace.folder) workspace.formerFolders = [...formerFoldersOf(workspace), workspace.folder];
  workspace.folder = folder;
}

/** Moves the workspaces on a renamed folder and on those inside it. None lands on the folder of another. */
export function renameFolder(list: Workspace[], from: string, to: string): void {
  const old = withoutTrailingSlashes(from);
  const moves = list.flatMap((workspace) => {
    const folder = withoutTrailingSlashes(workspace.folder ?? '');
    const target = to + folder.slice(old.length);
    const goes = `${folder}/`.startsWith(`${old}/`) && workspacesOn(list, target).length === 0;
    return goes ? [{ workspace, target }] : [];
  });
  for (const { workspace, target } of moves) setFolder(workspace, target);
}

const nameOf = (folder: string) => folder.slice(folder.lastIndexOf('/') + 1);

const parentOf = (folder: string) => folder.slice(0, folder.lastIndexOf('/'));

/**
 * The folders that held one another before and after a workspace's folder was found again, the nearest first: itself, the
 * one around it, and further up for as long as the names are the same.
 */
function* placesAround(from: string, to: string): Generator<[before: string, now: string]> {
  yield [from, to];
  let [before, now] = [parentOf(from), parentOf(to)];
  for (; before && now; [before, now] = [parentOf(before), parentOf(now)]) {
    yield [before, now];
    if (nameOf(before) !== nameOf(now)) return;
  }
}

export interface FolderMove {
  from: string;
  to: string;
}

/**
 * Where the folders of the other workspaces are if they lie beside the one that was found again as they did before. None
 * would land on the folder of another.
 */
export function movesBeside(list: Workspace[], located: FolderMove): FolderMove[] {
  const [from, to] = [located.from, located.to].map(withoutTrailingSlashes) as [string, string];
  const around = [...placesAround(from, to)];
  const folders = new Set(list.map(({ folder }) => withoutTrailingSlashes(folder ?? '')));
  return [...folders].flatMap((folder) => {
    const [before, now] = around.find(([before]) => isBelow(folder, before)) ?? [];
    const target = before && now + folder.slice(before.length);
    return target && workspacesOn(list, target).length === 0 ? { from: folder, to: target } : [];
  });
}

/** Gives chats the new folder of their workspace. A former folder that is some workspace's again keeps its chats. */
export function retagChats(list: Workspace[], chats: { folder?: string | null }[]): void {
  for (const workspace of list) {
    for (const former of formerFoldersOf(workspace)) {
      if (workspacesOn(list, former).length > 0) continue;
      for (const chat of chats) if (isSamePath(chat.folder, former)) chat.folder = workspace.folder;
    }
  }
}
