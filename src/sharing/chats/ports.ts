import type { Clock } from '../../base/clock.ts';
import type { Api } from '../../bridge/api.ts';
import type { ChatMessage, ConversationIndexEntry } from '../../conversations/records.ts';
import type { Along, SharedMessage } from '../records.ts';
import type { ShareBook } from '../share-book.ts';
import type { OwnWords } from './owner-context.ts';

/** This page's chats, as far as sharing needs them. */
export interface ChatsAtHand {
  /** Whether the index holds all chats. One that lacks some proves of none that the user deleted it. */
  isIndexWhole(): boolean;
  /** The chat's title. Nothing for a chat that is not in the index. */
  titleOf(convId: string): string | undefined;
  /** When something was last added to it. */
  changedAt(convId: string): number;
  /** Whether a turn has the chat. Its messages are for that alone then. */
  isAtWork(convId: string): boolean;
  /**
   * The chat's messages; nothing while it is at work. Those that have lost their names have the ones of `theirs` again.
   */
  read(convId: string, theirs: SharedMessage[]): Promise<ChatMessage[] | undefined>;
  /** What of the chat travels, under names that are on disk by then. */
  shareable(convId: string): Promise<SharedMessage[] | undefined>;
  /** Adds messages to a chat. False for a chat at work. */
  takeIn(convId: string, messages: ChatMessage[]): Promise<boolean>;
  followTitle(convId: string, title: string): void;
  /** Stores a new chat. True once it is on disk. */
  add(chat: Omit<ConversationIndexEntry, 'state'>, messages: ChatMessage[]): Promise<boolean>;
}

export interface PassPorts {
  api: Pick<Api, 'shareService' | 'shareInbox' | 'shareGet' | 'sharePut' | 'shareAck'>;
  clock: Clock;
  book: ShareBook;
  chats: ChatsAtHand;
  /** The user's own words that are to go along with a chat from this folder. */
  ownWordsOf(srcFolder: string | null | undefined, along: Along): Promise<OwnWords>;
  /** What of a title may travel. */
  hidePaths(text: string): Promise<string>;
  tell(text: string): void;
  /** Shows anew which chats are shared. */
  repaint(): void;
}
