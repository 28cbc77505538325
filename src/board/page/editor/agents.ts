// The chats that a card may be given to.
import { chatState, convOf } from '../../../conversations/page/index.ts';
import type { ConversationIndexEntry } from '../../../conversations/records.ts';
import { plain } from '../../../plans/objective/letters.ts';
import { t } from '../../../ui/page/index.ts';
import { workspaceState } from '../../../workspaces/page/index.ts';
import type { CardFields } from '../../records.ts';

const MOST_LISTED = 60;
const TITLE_LENGTH = 80;

/** All chats, the last used first. */
export const kbAgentsByRecency = (): ConversationIndexEntry[] =>
  chatState.conversations.toSorted((one, other) => (other.updatedAt ?? 0) - (one.updatedAt ?? 0));

const workspaceOf = ({ folder }: ConversationIndexEntry) =>
  workspaceState.WORKSPACES.find((workspace) => workspace.folder === folder);

/** How the lists name a chat. `ws`: the name of its workspace, or nothing. */
export const kbAgentLabel = (chat: ConversationIndexEntry): { title: string; ws: string } => ({
  title: chat.title || t('kbChat'),
  ws: workspaceOf(chat)?.name ?? '',
});

/** The chats whose title or workspace holds the words. Accents and capitals do not matter. */
export function findAgents(search: string): ConversationIndexEntry[] {
  const wanted = plain(search).trim();
  const fits = (chat: ConversationIndexEntry) => {
    const { title, ws } = kbAgentLabel(chat);
    return plain(title).includes(wanted) || plain(ws).includes(wanted);
  };
  return (wanted ? kbAgentsByRecency().filter(fits) : kbAgentsByRecency()).slice(0, MOST_LISTED);
}

/** The title for a card without a title of its own. */
export const titleFromAgent = (chatId: string): string => (convOf(chatId)?.title ?? '').slice(0, TITLE_LENGTH);

type AgentFields = Pick<CardFields, 'agentConvId' | 'agentTitle' | 'workspaceId' | 'workspaceName'>;

/** What a card keeps of its agent: nothing once the chat is gone. Null while the index does not tell whether it is. */
export function agentFields(chatId: string): AgentFields | null {
  const chat = convOf(chatId);
  if (chatId && !chat && (!chatState._convsLoaded || chatState._convStorePartial)) return null;
  const workspace = chat && workspaceOf(chat);
  return {
    agentConvId: chat?.id ?? '',
    agentTitle: chat?.title ?? '',
    workspaceId: workspace?.id ?? '',
    workspaceName: workspace?.name ?? '',
  };
}
