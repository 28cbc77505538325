export { renderWsChips } from './chips.ts';
export { closeWsCtx, openDashWsCtx, openWsCtx } from './context-menus.ts';
export { deleteWorkspace } from './delete.ts';
export { closeWsMenu, openWsMenu, toggleWsMenu } from './drop-down.ts';
export { filtraEspacios } from './filter.ts';
export { requestDeleteWs } from './question.ts';
export { startWsMenu } from './start.ts';
