import type { Conversation } from '../records.ts';

/** The saved Codex thread of each chat, which goes with its chat. The store never looks inside one. */
export interface ChatThreads<Thread = unknown> {
  /** Removes the chat's thread and hands it over. */
  take(convId: string): Thread | undefined;
  /** Gives it back, when the deletion could not be written. */
  put(convId: string, thread: Thread): void;
}

/** Keeps a page's older copy of a chat from bringing a purged card back into the file. */
export interface PurgeFilter {
  /**
   * Turns the snapshots of purged cards into husks, in place, and answers how many.
   * Runs before every write, without waiting; the write goes on if it throws.
   */
  hollowPurged(conversations: Conversation[]): number;
}
