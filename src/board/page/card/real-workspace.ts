import { livesIn } from '../../../conversations/actions/listing.ts';
import { convOf } from '../../../conversations/page/index.ts';
import type { ConversationIndexEntry } from '../../../conversations/records.ts';
import { workspaceState } from '../../../workspaces/page/index.ts';
import type { Workspace } from '../../../workspaces/records.ts';
import type { KanbanCard } from '../../records.ts';

/** The workspace in which a chat is opened. */
export const workspaceOfChat = (chat: ConversationIndexEntry): Workspace | undefined =>
  workspaceState.WORKSPACES.find(({ panels }) => panels?.includes(chat.id)) ??
  workspaceState.WORKSPACES.find(({ folder }) => livesIn(chat, folder));

/** Answers the workspace of a card, for as long as neither chats nor workspaces change. */
export type Homes = (card: KanbanCard) => { id: string; name: string };

/** The workspace in which the card's agent lives. What the card says of it is set right, and saved with its next save. */
export function openHomes(chatOf: (convId: string) => ConversationIndexEntry | undefined = convOf): Homes {
  const { WORKSPACES } = workspaceState;
  const byChat = new Map<string, Workspace>();
  for (const workspace of WORKSPACES.toReversed()) {
    for (const convId of workspace.panels ?? []) if (convId) byChat.set(convId, workspace);
  }

  return (card) => {
    const chat = chatOf(card.agentConvId);
    const home =
      chat &&
      (byChat.get(chat.id) ??
        WORKSPACES.find(({ id }) => id === card.workspaceId) ??
        WORKSPACES.find(({ folder }) => folder && folder === chat.folder));
    if (home && card.workspaceId !== home.id) card.workspaceId = home.id;
    if (home && card.workspaceName !== home.name) card.workspaceName = home.name;
    return { id: card.workspaceId ?? '', name: card.workspaceName ?? '' };
  };
}

export const kbCardRealWs = (card: KanbanCard) => openHomes()(card);
