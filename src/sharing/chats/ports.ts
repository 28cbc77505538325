import type { Clock } from '../../base/clock.ts';
import type { Api } from '../../bridge/api.ts';
import type { ChatMessage, ConversationIndexEntry } from '../../conversations/records.ts';
import type { OwnerContext, SharedMessage } from '../records.ts';
import type { ShareBook } from '../share-book.ts';

/** This page's chats, as far as sharing needs them. */
export interface ChatsAtHand {
  /** An index that lacks chats proves of none that the user deleted it. */
  isIndexWhole(): boolean;
  /** Nothing for a chat that is not in the index. */
  titleOf(convId: string): string | undefined;
  /** When something was last added to it. */
  changedAt(convId: string): number;
  /** Its messages are for its turn alone. */
  isAtWork(convId: string): boolean;
  /** Nothing while the chat is at work. Messages that have lost their names have those of `theirs` again. */
  read(convId: string, theirs: SharedMessage[]): Promise<ChatMessage[] | undefined>;
  /** What of the chat travels, under names that are on disk by then. */
  shareable(convId: string): Promise<SharedMessage[] | undefined>;
  /** False for a chat at work. */
  takeIn(convId: string, messages: ChatMessage[]): Promise<boolean>;
  followTitle(convId: string, title: string): void;
  /** True once the new chat is on disk. */
  add(chat: Omit<ConversationIndexEntry, 'state'>, messages: ChatMessage[]): Promise<boolean>;
}

export interface PassPorts {
  api: Pick<Api, 'shareService' | 'shareInbox' | 'shareGet' | 'sharePut' | 'shareAck'>;
  clock: Clock;
  book: ShareBook;
  chats: ChatsAtHand;
  /** Null when there is no prompt that could be read. */
  ownerCtxOf(srcFolder: string | null | undefined): Promise<OwnerContext | null>;
  /** What of a title may travel. */
  hidePaths(text: string): Promise<string>;
  tell(text: string): void;
  /** Some chat became shared, or is no more. */
  repaint(): void;
}
