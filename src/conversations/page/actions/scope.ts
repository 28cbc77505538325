import type { Workspace } from '../../../workspaces/records.ts';
import { chatsOfHistory, isHomeless } from '../../actions/listing.ts';
import type { ConversationIndexEntry } from '../../records.ts';
import { convOf, saveConversations } from '../panels/chat-index.ts';
import { allLivePanels, chatIdOf } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { panelWorkspace } from '../panels/panel-workspace.ts';
import { chatState } from '../panels/state.ts';
import { isWorkspaceOpen } from '../panels/views.ts';
import { activeWs, workspaceState } from '../panels/workspaces.ts';

/** The chats that the history lists: outside the workspaces, all of them. */
export function convsInHistoryScope(): ConversationIndexEntry[] {
  const { conversations } = chatState;
  if (!isWorkspaceOpen()) return [...conversations];
  return chatsOfHistory(conversations, activeWs(), workspaceState.WORKSPACES);
}

/** Gives a chat to a workspace. The caller saves the index. */
export function placeChat(chat: ConversationIndexEntry, { folder }: Workspace): void {
  chat.folder = folder;
  outside.share.chatMoved(chat.id);
}

/** Gives a chat that belongs to no workspace to the one in which the user opens it. */
export function adoptChat(panel: ChatPanel): void {
  const chat = convOf(panel.convId);
  const home = panelWorkspace(panel);
  if (!chat || !home || !isHomeless(chat, workspaceState.WORKSPACES)) return;
  placeChat(chat, home);
  // A task that waited for a limit does not go on by itself in another folder.
  if (chat.state === 'waiting') outside.turns.markUserStopped(panel);
  void saveConversations();
}

export function convIdsOpenInAnyWorkspace(): Set<string> {
  const listed = workspaceState.WORKSPACES.flatMap(({ panels }) => panels ?? []);
  return new Set([...listed, ...allLivePanels().map(chatIdOf)].flatMap((id) => id || []));
}
