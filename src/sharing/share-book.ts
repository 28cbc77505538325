import type { Clock } from '../base/clock.ts';
import type { ChatShareRecord } from './records.ts';

/** Which chats are shared, as page storage keeps it under `zuvShares`. */
export interface ShareBook {
  /** Null for a chat that is not shared. */
  of(convId: string | null): ChatShareRecord | null;
  /** By chat, in the order in which they were shared. */
  all(): [convId: string, record: ChatShareRecord][];
  set(convId: string, record: ChatShareRecord): void;
  /** Once a record was changed in place. */
  save(): void;
  /** Forgets the chat's share for good: what was ended or deleted here is never taken in again. */
  end(convId: string): void;
  isEnded(shareId: string): boolean;
}

export declare function openShareBook(storage: Storage, clock: Clock): ShareBook;
