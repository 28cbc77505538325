// On another computer, or after a move, all workspaces are gone from their places at once. Whoever finds one again has found
// those beside it.
import { attemptAsync } from '../../../base/answer.ts';
import { workspaceState } from '../../../conversations/page/index.ts';
import { showToast } from '../../../ui/page/index.ts';
import { type FolderMove, movesBeside, setFolder, workspacesOn } from '../../folder-moves.ts';
import { isInsideZuvRoot } from '../../folders.ts';
import { waits } from '../../waits.ts';
import { outside } from '../outside.ts';
import { checkFolder } from './check.ts';
import { refreshWsLock } from './lock.ts';
import { saveMovedFolders } from './moved.ts';

const alsoFound = (names: string[]) => `También he encontrado ${new Intl.ListFormat('es').format(names)}.`;

/** Whether the folder is gone from its place, and stands at the other. */
async function hasMoved({ from, to }: FolderMove): Promise<boolean> {
  // Asked first: a folder once asked about counts as a workspace's own, to which no other is taken by a rename.
  if (await checkFolder(from)) return false;
  const there = await attemptAsync(() => outside.api.wsResolve(to));
  return there?.ok === true && !there.renamed;
}

/** Takes along the workspaces that lie at the same place beside the located one. */
export async function bringNeighbours(located: FolderMove, root: string | undefined): Promise<void> {
  const moves: FolderMove[] = [];
  for (const move of movesBeside(workspaceState.WORKSPACES, located)) {
    if ((!root || isInsideZuvRoot(move.to, root)) && (await hasMoved(move))) moves.push(move);
  }
  // The list may be another one by now.
  const { WORKSPACES } = workspaceState;
  const names: string[] = [];
  for (const { from, to } of moves) {
    if (workspacesOn(WORKSPACES, to).length > 0) continue;
    for (const workspace of workspacesOn(WORKSPACES, from)) {
      setFolder(workspace, to);
      names.push(`“${workspace.name}”`);
    }
    outside.share.folderMoved(from, to);
  }
  if (names.length === 0) return;
  void saveMovedFolders();
  // The user may have opened one of them meanwhile.
  refreshWsLock();
  showToast(alsoFound(names), waits.folderNotice);
}
