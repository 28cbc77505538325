import type { Conversation } from '../records.ts';

/** The saved Codex thread of each chat, which goes with its chat. The store never looks inside one. */
export interface ChatThreads<Thread = unknown> {
  /** Removes the chat's thread and hands it over. */
  take(convId: string): Thread | undefined;
  /** Gives it back, when the deletion could not be written. */
  put(convId: string, thread: Thread): void;
}

/** Changes one chat in place and answers how many changes it made. */
export type ChatEdit = (conversation: Conversation) => number;

/** Keeps a page's older copy of a chat from bringing a purged card back into the file. */
export interface PurgeFilter {
  /**
   * Answers what turns the snapshots of purged cards into husks, or nothing when there are none. It is asked before
   * every write, which waits for it. It stays the same function for as long as it would do the same, and it judges each
   * message by itself, so what it has seen needs no second look. The write goes on if either fails.
   */
  current(): Promise<ChatEdit | undefined>;
}

/** What other features may ask of the conversation store. */
export interface StoredChats {
  /** Loads the file when no page has asked yet. The page's first load then takes over this list. */
  loadWithoutPage(): Promise<void>;
  /** Whether a load has produced a list. */
  isLoaded(): boolean;
  /** Whether some stored chats cannot be reached, so that nothing can be said to be gone from them. */
  isReadOnly(): boolean;
  /** Runs `edit` over every chat in memory, letting other work in between, and answers the sum. Asks for no write. */
  editEach(edit: ChatEdit): Promise<number>;
  /** Asks for a write of all chats and returns at once. */
  writeConvFull(): void;
  /** Resolves when no write runs or waits. In web mode it then fails unless the last one is on the device. */
  convFlushedRef(): Promise<void>;
  /** Whether the last write failed and no other is pending. */
  convWriteFailed(): boolean;
}
