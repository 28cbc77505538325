// The passes that keep shared chats alike on all sides.
import { isAtOrBelow, withoutTrailingSlashes } from '../../base/paths.ts';
import { isSameAddress } from '../addresses.ts';
import { createRounds, oneAtATime } from '../answers.ts';
import type { ChatShareRecord } from '../records.ts';
import { waits } from '../waits.ts';
import { createExchange } from './exchange.ts';
import { createInbox } from './inbox.ts';
import type { PassPorts } from './ports.ts';

export function createChatPasses(ports: PassPorts) {
  const { api, book, chats, clock } = ports;
  let isUnsaved = false;
  let savedAt = 0;
  /** When each share was last asked for. One that was withdrawn may come back, as after a fault of the service. */
  const askedAt = new Map<ChatShareRecord, number>();

  function change(record: ChatShareRecord, fields: Partial<ChatShareRecord>): void {
    const before = JSON.stringify(record);
    Object.assign(record, fields);
    isUnsaved ||= JSON.stringify(record) !== before;
  }

  /** Saves the book. The time of the last exchange alone is not worth a write each time. */
  function save(): void {
    if (!isUnsaved && clock.now() - savedAt < waits.timesKept) return;
    [isUnsaved, savedAt] = [!book.save(), clock.now()];
  }

  function isDue(record: ChatShareRecord): boolean {
    const isRefused = record.withdrawn && clock.monotonic() - (askedAt.get(record) ?? -Infinity) < waits.refused;
    if (!isRefused) askedAt.set(record, clock.monotonic());
    return !isRefused;
  }

  const checkInbox = createInbox(ports);
  const exchange = createExchange(ports, change);
  const eachInTurn = createRounds();

  const shareInboxCheck = oneAtATime(async () => {
    const { missing, email } = await api.shareService();
    if (!missing && chats.isIndexWhole()) await checkInbox(email);
  });

  const shareSyncNow = oneAtATime(async () => {
    const { missing, email } = await api.shareService();
    if (missing) return;
    try {
      const shareIdOf = ([, { shareId }]: [string, ChatShareRecord]) => shareId;
      await eachInTurn(book.all(), shareIdOf, async ([convId, record]) => {
        const isReadable = isSameAddress(record.account ?? email, email) && chats.titleOf(convId) !== undefined;
        if (!isReadable || !isDue(record)) return;
        // Its chat is stored, and only the record was cut short.
        if (record.arriving) change(record, { arriving: undefined });
        await exchange(convId, record);
      });
    } finally {
      save();
    }
  });

  return {
    shareSyncNow,
    shareInboxCheck,

    /** Plans passes that take a chat's new title to the others. They find it themselves. */
    shareRenamePush(convId: string): void {
      if (!book.of(convId)) return;
      // The second one covers a first that found a pass under way.
      for (const ms of waits.renamed) clock.after(ms, shareSyncNow);
    },

    dropSharesFor(convIds: ReadonlySet<string>): void {
      for (const convId of convIds) book.end(convId);
    },

    /**
     * Ends what ties a moved chat to its former folder. The prompt of its new place is not what the user has shared:
     * the others keep the one that they have.
     */
    chatMoved(convId: string): void {
      const record = book.of(convId);
      if (!record?.srcFolder) return;
      record.srcFolder = null;
      book.save();
    },

    folderMoved(from: string, to: string): void {
      const old = withoutTrailingSlashes(from);
      const moved = book.all().filter(([, { srcFolder }]) => srcFolder && isAtOrBelow(srcFolder, old));
      for (const [, record] of moved) record.srcFolder = to + (record.srcFolder ?? '').slice(old.length);
      if (moved.length > 0) book.save();
    },
  };
}

export type ChatPasses = ReturnType<typeof createChatPasses>;
