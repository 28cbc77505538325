import type { Clock } from '../base/clock.ts';
import { type Fields, textOf } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { ChatShareRecord } from './records.ts';
import { readShares, textOfShares } from './stored-shares.ts';

/** Which chats are shared, as page storage keeps it under `zuvShares`. */
export interface ShareBook {
  /** Null for a chat that is not shared, or was withdrawn by the other side. */
  of(convId: string | null): ChatShareRecord | null;
  /** The shares by chat, in the order in which they began, with those that were withdrawn. */
  all(): [convId: string, record: ChatShareRecord][];
  /**
   * Notes a chat's share. False when page storage has no room: the record then lasts until the page ends. So do the
   * others answer.
   */
  set(convId: string, record: ChatShareRecord): boolean;
  /** Saves after a record was changed in place. */
  save(): boolean;
  /** Forgets the chat's share for good: what was ended or deleted here is never taken in again. */
  end(convId: string): boolean;
  isEnded(shareId: string): boolean;
  /** Whether the service no longer lets this user read it. */
  isWithdrawn(shareId: string): boolean;
}

const KEY = 'zuvShares';
const RETIRED = 'shareUnitProjectV1';
const TOMB = 'tomb:';

const isEnd = (key: string) => key.startsWith(TOMB);

/** Ends the shares of older versions. They shared chats in another way, which nobody answers any more. */
function retireChatLevelShares(entries: Map<string, Fields>, now: number): void {
  for (const [key, { shareId }] of [...entries]) {
    if (isEnd(key)) continue;
    entries.delete(key);
    if (shareId) entries.set(`${TOMB}${shareId}`, { stopped: true, at: now });
  }
}

/** `noteChange` is called after each save. */
export function openShareBook(storage: KeyValueStorage, clock: Clock, noteChange = () => {}): ShareBook {
  const entries = readShares(readStored(storage, KEY));
  const write = () => writeStored(storage, KEY, textOfShares(entries));
  let isRetired = readStored(storage, RETIRED) === '1';
  const noteRetired = () => writeStored(storage, RETIRED, '1');

  /** Writes the shares, and the mark without which the next start would retire them, too. */
  function save(): boolean {
    const isWritten = write();
    isRetired ||= isWritten && noteRetired();
    noteChange();
    return isWritten && isRetired;
  }

  function forget(convId: string): void {
    const shareId = textOf(entries.get(convId)?.shareId);
    entries.delete(convId);
    if (shareId) entries.set(TOMB + shareId, { shareId, tomb: true, at: clock.now() });
  }

  if (!isRetired) {
    retireChatLevelShares(entries, clock.now());
    isRetired = (entries.size === 0 || write()) && noteRetired();
  }

  return {
    of(convId) {
      const record =
        convId && !isEnd(convId) ? (entries.get(convId) as unknown as ChatShareRecord | undefined) : undefined;
      return record?.shareId && !record.withdrawn ? record : null;
    },
    all: () =>
      [...entries].flatMap(([key, record]) =>
        isEnd(key) || !record.shareId ? [] : [[key, record as unknown as ChatShareRecord]],
      ),
    set(convId, record) {
      if (entries.get(convId)?.shareId !== record.shareId) forget(convId);
      entries.set(convId, record as unknown as Fields);
      return save();
    },
    save,
    end(convId) {
      if (!entries.has(convId)) return true;
      forget(convId);
      return save();
    },
    isEnded: (shareId) => entries.has(TOMB + shareId),
    isWithdrawn: (shareId) => [...entries.values()].some((entry) => entry.shareId === shareId && entry.withdrawn),
  };
}
