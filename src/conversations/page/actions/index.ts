export { openCtx } from './chat-menu.ts';
export { eraseChats } from './delete.ts';
export { closeHistory, openHistory, showInHistory } from './history.ts';
export { buildHistory } from './history-rows.ts';
export { createWorkspaceFromSelection, moverAOtroEspacio } from './move.ts';
export { openConvFromSearch, panelHolding } from './open-chat.ts';
export { clearPendingTitleFor, followTitle, renameChat, renamePanel, syncKbAgentTitle } from './rename.ts';
export {
  requestClose,
  requestDelete,
  requestDeleteAll,
  requestDeleteConv,
  requestDuplicate,
  requestMerge,
} from './requests.ts';
export { retirePanel } from './retire.ts';
export { adoptChat, convIdsOpenInAnyWorkspace, convsInHistoryScope } from './scope.ts';
export { startActions } from './start.ts';
