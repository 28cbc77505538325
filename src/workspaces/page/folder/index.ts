export { checkFolder, checkWsFolder } from './check.ts';
export { addWorkspace, CHOOSE_INSIDE_ROOT, FOLDER_TAKEN, newWorkspace, relocateActiveWs } from './choose.ts';
export { noteRootAway, refreshWsLock } from './lock.ts';
export { linkWorkspaceFolders } from './moved.ts';
export { startFolders } from './start.ts';
