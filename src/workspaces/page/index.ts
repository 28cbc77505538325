// The first line passes on what stands below the chats, because they need it, too.
export { activeWs, panelFolder, panelWorkspace, startState, workspaceState } from '../../conversations/page/index.ts';
export { checkFolder, checkWsFolder } from './folder/check.ts';
export { CHOOSE_INSIDE_ROOT, newWorkspace, workspaceFor } from './folder/choose.ts';
export { linkWorkspaceFolders } from './folder/moved.ts';
export { muestraEnPanel } from './layout/dashboard.ts';
export { kbUiEnviaADisco } from './layout/disk.ts';
export { buildWsInBackground, openWorkspace } from './layout/open.ts';
export { bootResumeAllWorkspaces } from './layout/resume.ts';
export { guardaMetadatosWs, loadWorkspaces, persistWs } from './layout/save.ts';
export { renderWsChips } from './menu/chips.ts';
export { openDashWsCtx } from './menu/context-menus.ts';
export { deleteWorkspace } from './menu/delete.ts';
export { requestDeleteWs } from './menu/question.ts';
export { isInUse, newcomers } from './newcomers.ts';
export { rebaseWsFolders, settleStoredState, start } from './start.ts';
export { workspaceView } from './workspace-view.ts';
