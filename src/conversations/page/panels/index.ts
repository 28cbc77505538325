// What every chat on the page stands on: the panels and workspaces that are open, and the view in front.
export { convOf, isSharedChat, markShared, saveClosedChat, saveConversations } from './chat-index.ts';
export { keepDraftFor, keptDrafts, noteDraft, saveDrafts, tellUnsaved } from './drafts.ts';
export { followEnd, holdPlace, pinIfFollowing, releasePlace, resumeFollowing } from './following.ts';
export { areChatsWithinReach, chatInFront, chatsHaveKeys, chatViewHasKeys, hasCommandKey, isCommand } from './front.ts';
export { addChat, hostOf, liveChats, ownPanels } from './hosts.ts';
export { abortTurn, allLivePanels, allPanels, chatIdOf, holdsChat } from './live-panels.ts';
export type { ManagerSection, Neighbours, Withdrawal } from './neighbours.ts';
export type { ChatPanel } from './panel.ts';
export { panelFolder, panelWorkspace } from './panel-workspace.ts';
export { panelRunFolder } from './run-folder.ts';
export { type ChatState, chatState, gridState, newestUndo, pushUndo, runUndo } from './state.ts';
export {
  addTab,
  addView,
  areChatsInFront,
  CHATS,
  chatView,
  hideView,
  isWorkspaceOpen,
  showGround,
  showView,
  type View,
  viewInFront,
  viewWithKeys,
} from './views.ts';
export { activeWs, startState, workspaceState } from './workspaces.ts';
