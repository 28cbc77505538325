export { checkFolder, checkWsFolder } from './check.ts';
export {
  addWorkspace,
  CHOOSE_INSIDE_ROOT,
  FOLDER_TAKEN,
  FOR_NEW_WORKSPACE,
  newWorkspace,
  relocateActiveWs,
  workspaceFor,
} from './choose.ts';
export { noteRootAway, refreshWsLock } from './lock.ts';
export { linkWorkspaceFolders } from './moved.ts';
export { startFolders } from './start.ts';
