// What a question about chats names and marks.
import { type Subject, t } from '../../../ui/page/index.ts';
import { titleOf } from '../../actions/listing.ts';
import type { ConversationIndexEntry } from '../../records.ts';
import { convOf } from '../chat-index.ts';
import { chatIdOf, holdsChat } from '../live-panels.ts';
import type { ChatPanel } from '../panel.ts';
import { chatState } from '../state.ts';

/**
 * The first name that is not blank wins: title, then `otherwise`, then the text for a new chat. A
 * title of spaces falls through.
 */
const nameOf = (chat?: ConversationIndexEntry, otherwise?: string | null) =>
  (chat && titleOf(chat).trim()) || otherwise?.trim() || t('newChat');

/**
 * A chat without an index entry goes by its panel's pending title.
 */
export const subjectOfPanels = (panels: ChatPanel[]): Subject => ({
  names: panels.map((panel) => nameOf(convOf(chatIdOf(panel)), panel._pendingTitle)),
  marks: panels.map(({ el }) => el),
});

/**
 * Chats in no panel are named but get no mark.
 */
export const subjectOfChats = (chats: ConversationIndexEntry[]): Subject => ({
  names: chats.map((chat) => nameOf(chat)),
  marks: chatState.panels.filter((panel) => chats.some(({ id }) => holdsChat(panel, id))).map(({ el }) => el),
});
