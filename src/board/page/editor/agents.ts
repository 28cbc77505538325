// The chats that a card may be given to.
import { chatState, convOf, isSharedChat } from '../../../conversations/page/index.ts';
import type { ConversationIndexEntry } from '../../../conversations/records.ts';
import { plain } from '../../../plans/objective/letters.ts';
import { t } from '../../../ui/page/index.ts';
import type { CardFields } from '../../records.ts';
import { workspaceOfChat } from '../card/real-workspace.ts';
import type { Choice } from './picker.ts';

const MOST_LISTED = 60;
const TITLE_LENGTH = 80;

/** All chats, the last used first. */
export const kbAgentsByRecency = (): ConversationIndexEntry[] =>
  chatState.conversations.toSorted((one, other) => (other.updatedAt ?? 0) - (one.updatedAt ?? 0));

/** How the lists name a chat. `ws`: the name of its workspace, or nothing. */
export const kbAgentLabel = (chat: ConversationIndexEntry): { title: string; ws: string } => ({
  title: chat.title || t('kbChat'),
  ws: workspaceOfChat(chat)?.name ?? '',
});

export const agentChoice = (chat: ConversationIndexEntry): Choice => ({
  id: chat.id,
  ...kbAgentLabel(chat),
  isShared: isSharedChat(chat.id),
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

/** Whether the chat was deleted, and is not one that could not be read. */
export const isAgentGone = (chatId: string): boolean =>
  chatId !== '' && !convOf(chatId) && chatState._convsLoaded && !chatState._convStorePartial;

export const NO_AGENT = { agentConvId: '', agentTitle: '' };

type Home = Pick<CardFields, 'workspaceId' | 'workspaceName'>;

/** What a card keeps of the agent that was chosen for it. `home`: its workspace when it has none. */
export function agentFields(chatId: string, home: Home): Partial<CardFields> {
  const chat = convOf(chatId);
  if (!chat) return { ...NO_AGENT, ...home };
  const workspace = workspaceOfChat(chat);
  return {
    agentConvId: chat.id,
    agentTitle: chat.title ?? '',
    workspaceId: workspace?.id ?? '',
    workspaceName: workspace?.name ?? '',
  };
}
