// Asks where the folders of workspaces are. An answer speaks of a folder, never of "the workspace in view": by the time
// it comes, that may be another.
import { attemptAsync } from '../../../base/answer.ts';
import { activeWs, workspaceState } from '../../../conversations/page/index.ts';
import { renameFolder, workspacesOn } from '../../folder-moves.ts';
import { outside } from '../outside.ts';
import { missingFolders, refreshWsLock } from './lock.ts';
import { bringChatsAlong, saveMovedFolders } from './moved.ts';

let questions = 0;

/** The number of the latest question about each folder that was answered. */
const answered = new Map<string, number>();

function note(folder: string, question: number, missing: { isUnasked: boolean } | undefined): void {
  if (question < (answered.get(folder) ?? 0)) return;
  answered.set(folder, question);
  if (missing) missingFolders.set(folder, missing);
  else missingFolders.delete(folder);
}

/**
 * Takes the workspaces along to a folder's new name. A rename is told once, so it is followed however late it comes.
 * Never onto a workspace: their chats would mix.
 */
function followRename(from: string, to: string): boolean {
  const { WORKSPACES } = workspaceState;
  if (workspacesOn(WORKSPACES, to).length > 0) return false;
  renameFolder(WORKSPACES, from, to);
  outside.share.folderMoved(from, to);
  void saveMovedFolders();
  return true;
}

/** Finds out where the folder is: at its path, or at a new one, to which its workspaces go. Nothing when missing. */
export async function checkFolder(folder: string): Promise<string | undefined> {
  const question = ++questions;
  const answer = await attemptAsync(() => outside.api.wsResolve(folder));
  const renamedTo = answer?.ok && answer.renamed && answer.folder !== folder && answer.folder;
  const found = renamedTo ? followRename(folder, renamedTo) : answer?.ok === true;
  const place = found ? renamedTo || folder : undefined;
  note(place ?? folder, question, found ? undefined : { isUnasked: answer?.isUnasked === true });
  refreshWsLock();
  return place;
}

export async function checkWsFolder(): Promise<void> {
  refreshWsLock();
  void bringChatsAlong();
  const folder = activeWs()?.folder;
  if (folder) await checkFolder(folder);
}
