import type { ConversationIndexEntry } from '../records.ts';

/** The file may have been edited by hand. */
export const titleOf = ({ title }: ConversationIndexEntry): string => (typeof title === 'string' ? title : '');

/** Having no folder is a folder too. */
export const sameFolder = (one?: string | null, other?: string | null) => (one || null) === (other || null);

const timeOf = ({ updatedAt }: ConversationIndexEntry) => (Number.isFinite(updatedAt) ? updatedAt : 0);

/** The chats whose title holds the text, newest first. */
export function listChats(chats: ConversationIndexEntry[], filter: string): ConversationIndexEntry[] {
  const query = filter.trim().toLowerCase();
  return chats
    .filter((chat) => titleOf(chat).toLowerCase().includes(query))
    .sort((one, other) => timeOf(other) - timeOf(one));
}
