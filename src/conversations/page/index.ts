export * from './actions/index.ts';
export { convOf, isSharedChat, markShared, saveClosedChat, saveConversations } from './chat-index.ts';
export { chatScreen } from './chat-screen.ts';
export { composerOf } from './composer.ts';
export { keptDrafts, noteDraft, saveDrafts, tellUnsaved } from './drafts.ts';
export * from './grid/index.ts';
export { addChat, hostOf, liveChats, type OwnChat, ownPanels } from './hosts.ts';
export { abortTurn, allLivePanels, allPanels, chatIdOf, dropPendingWork, holdsChat } from './live-panels.ts';
export * from './model/index.ts';
export type { ManagerSection, Neighbours, Withdrawal } from './neighbours.ts';
export {
  isBeingRead,
  keepShort,
  makeOwnPanel,
  restoreOwnChat,
  resumeOwnChat,
  startOwnChat,
  undrawAll,
} from './own-chat/index.ts';
export type { ChatPanel } from './panel.ts';
export { dropLegacyAgentNames, paintSharePill, repaintSharePills, updatePlaceholder } from './panel-name.ts';
export * from './record/index.ts';
export { panelRunFolder } from './run-folder.ts';
export { start } from './start.ts';
export { type ChatState, chatState, gridState, newestUndo, pushUndo, runUndo } from './state.ts';
export { dropPersistedQueues, savePanelQueues, storedQueueOf } from './stored-queues.ts';
export { killTurnsForConvs } from './teardown.ts';
export * from './transfer/index.ts';
export * from './views.ts';
