// What follows when workspaces got another folder. Layout and chats are two files: the layout goes first, and its
// `formerFolders` stay until the chats are on disk too, so that a later check finishes what a crash cut short.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { buildHistory, chatState, saveConversations, workspaceState } from '../../../conversations/page/index.ts';
import { showToast } from '../../../ui/page/index.ts';
import { formerFoldersOf, retagChats } from '../../folder-moves.ts';
import { listed } from '../../list.ts';
import { waits } from '../../waits.ts';
import { kbUiEnviaADisco } from '../layout/disk.ts';
import { guardaMetadatosWs, persistWs } from '../layout/save.ts';
import { renderWsChips } from '../menu/chips.ts';
import { newcomers } from '../newcomers.ts';
import { outside } from '../outside.ts';

const CHATS_NOT_SAVED = '⚠ No he podido guardar la nueva carpeta en el historial de chats — lo volveré a intentar';

const workspaceFolders = () => workspaceState.WORKSPACES.flatMap(({ folder }) => folder || []);

/** Brings what the agents remember of these folders into them. */
export function linkWorkspaceFolders(folders = workspaceFolders()): void {
  void attemptAsync(() => outside.api.linkProjects(folders));
}

/** Gives the chats of moved workspaces their new folder. False while stored ones may still name a former one. */
export async function bringChatsAlong(): Promise<boolean> {
  const { WORKSPACES } = workspaceState;
  const moved = WORKSPACES.filter((workspace) => formerFoldersOf(workspace).length > 0);
  if (moved.length === 0) return true;
  const savedFor = moved.map(({ id, folder }) => ({ id, folder }));
  retagChats(WORKSPACES, chatState.conversations);
  buildHistory();
  if (!(await saveConversations()).ok || chatState._convStorePartial) return false;
  for (const { id, folder } of savedFor) {
    const workspace = listed(workspaceState.WORKSPACES, id);
    if (workspace && workspace.folder === folder) delete workspace.formerFolders;
  }
  guardaMetadatosWs();
  return true;
}

export async function saveMovedFolders(): Promise<void> {
  persistWs();
  attempt(() => kbUiEnviaADisco(true));
  const saving = bringChatsAlong();
  renderWsChips();
  outside.managerView.scheduleRenderZuvBoard();
  // The user's word on a workspace counts at its new place from now on.
  newcomers.meet();
  linkWorkspaceFolders();
  if (!(await saving)) showToast(CHATS_NOT_SAVED, waits.folderNotice);
}
