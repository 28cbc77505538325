import { activeWs, workspaceState } from '../../../workspaces/page/index.ts';
import { sameFolder } from '../../actions/listing.ts';
import type { ConversationIndexEntry } from '../../records.ts';
import { allLivePanels, chatIdOf } from '../live-panels.ts';
import { outside } from '../outside.ts';
import { chatState } from '../state.ts';

/** The chats of the workspace in view; in the manager's view, all. */
export function convsInHistoryScope(): ConversationIndexEntry[] {
  const everywhere = outside.managerView.isShown();
  const folder = activeWs()?.folder;
  return chatState.conversations.filter((chat) => everywhere || sameFolder(chat.folder, folder));
}

export function convIdsOpenInAnyWorkspace(): Set<string> {
  const listed = workspaceState.WORKSPACES.flatMap(({ panels }) => panels ?? []);
  return new Set([...listed, ...allLivePanels().map(chatIdOf)].flatMap((id) => id || []));
}
