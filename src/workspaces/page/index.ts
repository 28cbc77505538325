export { isInsideZuvRoot } from '../folders.ts';
export { newWsId } from '../list.ts';
export * from './folder/index.ts';
export * from './layout/index.ts';
export * from './menu/index.ts';
export { isInUse, newcomers } from './newcomers.ts';
export { panelFolder, panelWorkspace } from './panel-workspace.ts';
export { rebaseWsFolders, settleStoredState, start } from './start.ts';
export { activeWs, type CachedWorkspace, startState, workspaceState, writerState, wsBorradosMapa } from './state.ts';
