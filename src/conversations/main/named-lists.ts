// The lists of messages that a page has loaded or saved, by the names that it gave them. They share their messages with
// the chats, which is why no message is ever changed in place.
import type { SentConversation } from '../channels.ts';
import { joinParts } from '../record/history-changes.ts';
import type { ChatMessage, HistoryChanges } from '../records.ts';

/** How many lists of a chat are kept: several saves may be on their way at once, and there may be a second page. */
const LISTS_KEPT = 8;

export type WholeConversation<Sent extends SentConversation> = Omit<Sent, 'changes' | 'listName'>;

export function createNamedLists() {
  const byChat = new Map<string, Map<string, readonly ChatMessage[]>>();

  function remember(id: string, name: string, messages: readonly ChatMessage[]): void {
    const lists = byChat.get(id) ?? new Map();
    byChat.set(id, lists);
    lists.set(name, [...messages]);
    for (const oldest of lists.keys()) if (lists.size > LISTS_KEPT) lists.delete(oldest);
  }

  /** All the messages; nothing when the list that they are told by is not known. */
  function messagesOf(id: string, { since, parts }: HistoryChanges): ChatMessage[] | undefined {
    const lists = byChat.get(id);
    const list = lists?.get(since);
    if (!lists || !list) return undefined;
    // What is still used is not forgotten.
    lists.delete(since);
    lists.set(since, list);
    return joinParts(list, parts);
  }

  return {
    remember,
    messagesOf,

    /** The patch as if the page had sent all messages; nothing when it has to do so. */
    complete<Sent extends SentConversation>(sent: Sent): WholeConversation<Sent> | undefined {
      const { changes, listName, ...patch } = sent;
      const messages = changes ? messagesOf(patch.id, changes) : patch.messages;
      if (changes && !messages) return undefined;
      if (listName && messages) remember(patch.id, listName, messages);
      return changes ? { ...patch, messages } : patch;
    },

    forget: (id: string): void => void byChat.delete(id),
  };
}

export type NamedLists = ReturnType<typeof createNamedLists>;
