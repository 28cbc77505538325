// The user picks a folder: for a new workspace, or for one that lost its own.
import { attemptAsync } from '../../../base/answer.ts';
import { activeWs, workspaceState } from '../../../conversations/page/index.ts';
import { showToast } from '../../../ui/page/index.ts';
import type { PickedFolder } from '../../channels.ts';
import { setFolder, workspacesOn } from '../../folder-moves.ts';
import { FOLDER_TAKEN, FOR_NEW_WORKSPACE, isInsideZuvRoot } from '../../folders.ts';
import { newWsId } from '../../list.ts';
import type { Workspace } from '../../records.ts';
import { waits } from '../../waits.ts';
import { muestraEnPanel } from '../layout/dashboard.ts';
import { openWorkspace } from '../layout/open.ts';
import { guardaMetadatosWs, persistWs } from '../layout/save.ts';
import { renderWsChips } from '../menu/chips.ts';
import { outside } from '../outside.ts';
import { bringNeighbours } from './beside.ts';
import { checkWsFolder } from './check.ts';
import { missingFolders } from './lock.ts';
import { linkWorkspaceFolders, saveMovedFolders } from './moved.ts';

export const CHOOSE_INSIDE_ROOT = 'Elige una carpeta DENTRO de la carpeta raíz de datos (la raíz no vale).';
const MUST_BE_INSIDE_ROOT = 'Los espacios de trabajo deben estar dentro de la carpeta raíz de datos.';
const HAS_ITS_WORKSPACE = 'Esa carpeta ya tenía su espacio de trabajo: es este.';

const tell = (notice: string) => showToast(notice, waits.folderNotice);

const askRoot = async () => (await attemptAsync(() => outside.api.zuvRoot()))?.root ?? undefined;

/** Adds a workspace at the end of the list, and does not open it. */
export function addWorkspace({ path, name }: PickedFolder): Workspace {
  persistWs();
  const { WORKSPACES } = workspaceState;
  const workspace: Workspace = {
    id: newWsId(outside.clock),
    name: name || `Workspace ${WORKSPACES.length + 1}`,
    folder: path,
    panels: [],
    prompt: '',
  };
  WORKSPACES.push(workspace);
  missingFolders.delete(path);
  guardaMetadatosWs();
  renderWsChips();
  // Before the first agent works there: from then on its transcripts go wherever the folder goes.
  linkWorkspaceFolders([path]);
  return workspace;
}

/** The workspace of the folder, made if there is none: two on one folder would share chats, and never be purged. */
export const workspaceFor = (folder: PickedFolder): Workspace =>
  workspacesOn(workspaceState.WORKSPACES, folder.path)[0] ?? addWorkspace(folder);

export async function newWorkspace(): Promise<void> {
  // Before the list is loaded, the new workspace would take the place of all stored ones.
  if (workspaceState.WORKSPACES.length === 0) return;
  const root = await askRoot();
  const picked = await attemptAsync(() => outside.api.pickFolder(root, FOR_NEW_WORKSPACE));
  if (!picked) return;
  if (!isInsideZuvRoot(picked.path, root)) return tell(MUST_BE_INSIDE_ROOT);
  const isKnown = workspacesOn(workspaceState.WORKSPACES, picked.path).length > 0;
  const { id } = workspaceFor(picked);
  muestraEnPanel(id);
  openWorkspace(id);
  if (isKnown) tell(HAS_ITS_WORKSPACE);
}

/** Gives a workspace the folder that was picked for it. Answers where it came from, when it has moved. */
function relocate(workspace: Workspace, { path, name }: PickedFolder): string | undefined {
  const { WORKSPACES } = workspaceState;
  const from = workspace.folder;
  const holders = workspacesOn(WORKSPACES, path);
  if (holders.length === 0) {
    // Workspaces on one folder share its chats, so they stay together.
    for (const each of from ? workspacesOn(WORKSPACES, from) : [workspace]) setFolder(each, path);
    if (from) outside.share.folderMoved(from, path);
  } else if (!holders.includes(workspace)) {
    // The chats of the two could never be told apart again.
    tell(FOLDER_TAKEN);
    return undefined;
  }
  workspace.name = name || workspace.name;
  void saveMovedFolders();
  return holders.length === 0 ? from : undefined;
}

export async function relocateActiveWs(): Promise<void> {
  const { id, name, folder } = activeWs() ?? {};
  if (!id) return;
  const root = await askRoot();
  const nearby = !root || isInsideZuvRoot(folder, root) ? folder : root;
  const title = `Dónde está ahora la carpeta de «${name}»`;
  const picked = await attemptAsync(() => outside.api.pickFolder(nearby, { title, forWorkspace: true }));
  if (picked && root && !isInsideZuvRoot(picked.path, root)) return tell(CHOOSE_INSIDE_ROOT);
  const workspace = activeWs();
  const from = picked && workspace?.id === id ? relocate(workspace, picked) : undefined;
  await checkWsFolder();
  if (picked && from) await bringNeighbours({ from, to: picked.path }, root);
}
