export { isInsideZuvRoot } from '../folders.ts';
export { filtraEspacios } from './filter.ts';
export { rebaseWsFolders, settleStoredState, wsBorradosMapa } from './start.ts';
export { activeWs, type CachedWorkspace, newWsId, startState, workspaceState, writerState } from './state.ts';
