// The channels whose answer speaks of the file, not of memory.
import { type Answer, codeOf, messageOf, type Refusal } from '../../base/answer.ts';
import { pause } from '../../base/clock.ts';
import type { ExistsAnswer, ProvenAnswer } from '../channels.ts';
import { lineKeysOf, linesIn, proofsHold, splitProofs } from '../proof-check.ts';
import type { SaveProofs } from '../proofs.ts';
import { UNKNOWN_HISTORY } from '../record/history-changes.ts';
import type { Conversation, ConversationIndexEntry, ConversationPatch } from '../records.ts';
import type { Change, Changes } from './changes.ts';
import type { CheckpointKey } from './checkpoint-cache.ts';
import type { StoreParts } from './parts.ts';
import { NOT_DURABLE, type Writer } from './writer.ts';

/** How long checkpoints that left the page together have to arrive, in ms. */
const GATHERING = 30;

const PROVEN = { ok: true, error: '' } as const;

const ABSENT = { ok: false, exists: false, conversation: null } as const;

const refusal = (error: string): Refusal => ({ ok: false, error });

const chatIn = (chats: Conversation[] | undefined, id: string) => chats?.find((chat) => chat.id === id);

export function createVerified({ context, checkpoints }: StoreParts, writer: Writer, changes: Changes) {
  async function changing<T>(work: () => Promise<T>): Promise<T | Refusal> {
    try {
      return await work();
    } catch (failure) {
      checkpoints?.invalidate();
      return refusal(messageOf(failure));
    }
  }

  async function writeAndReadBack() {
    const outcome = await writer.writeAndReadBack();
    if (!outcome && context.modes.ZUV_WEB_MODE) throw new Error(NOT_DURABLE);
    return outcome;
  }

  async function keepIf(change: Change, holds: () => Promise<boolean>): Promise<boolean> {
    let held = false;
    try {
      held = await holds();
      return held;
    } finally {
      if (held) {
        change.keep();
      } else {
        change.undo();
        // The file may have taken the change all the same.
        writer.writeConvFull();
      }
    }
  }

  let gathering: Promise<void> | undefined;

  /**
   * Waits for the others: the page saves all its chats at once. In one write they prove each other; of two, the second
   * undoes the first's proof.
   */
  function gathered(): Promise<void> {
    gathering ??= pause(context.services.clock, GATHERING).finally(() => {
      gathering = undefined;
    });
    return gathering;
  }

  async function upsert(sent: ConversationPatch & SaveProofs, key?: CheckpointKey): Promise<ProvenAnswer> {
    const { patch, proofs } = splitProofs(sent);
    changes.upsert(patch, { isProof: true });
    const merged = changes.find(patch.id);
    if (key) await gathered();
    const outcome = await writeAndReadBack();
    if (!outcome) return refusal('not_on_disk');
    const stored = chatIn(outcome.disk, patch.id);
    const written = chatIn(outcome.written, patch.id);
    // An older copy of the chat, put back by another program, would pass every proof that is not about what is new.
    if (stored !== written && JSON.stringify(stored) !== JSON.stringify(written)) {
      writer.writeConvFull();
      return refusal('not_on_disk');
    }
    if (!stored || !proofsHold(stored, proofs)) return refusal('not_on_disk');
    if (key && outcome.receipt && stored === merged && writer.isSettled()) checkpoints?.remember(key, outcome.receipt);
    return PROVEN;
  }

  return {
    /**
     * Saves a chat, and answers once it is proven. A checkpoint that is on disk as it is needs nothing: its messages
     * are put together only when it has to be saved.
     */
    async upsertSync<Sent extends { id: string }>(
      sent: Sent,
      isCheckpoint: boolean,
      complete: (sent: Sent) => (ConversationPatch & SaveProofs) | undefined,
    ): Promise<ProvenAnswer> {
      const key = isCheckpoint ? checkpoints?.key(sent) : undefined;
      if (key && writer.isSettled() && checkpoints?.hit(key)) return PROVEN;
      const whole = complete(sent);
      return whole ? changing(() => upsert(whole, key)) : refusal(UNKNOWN_HISTORY);
    },

    deleteSync: (id: string): Promise<ProvenAnswer> =>
      changing(async () => {
        const gone = await keepIf(changes.deleteChat(id), async () => {
          const chats = (await writeAndReadBack())?.disk;
          return chats !== undefined && !chatIn(chats, id);
        });
        return gone ? PROVEN : refusal('still_on_disk');
      }),

    saveMeta: (index: ConversationIndexEntry[]): Promise<Answer> =>
      changing<Answer>(async () => {
        if (!Array.isArray(index)) return refusal('The index must be a list');
        const saved = await keepIf(changes.applyIndex(index), writer.write);
        return saved ? { ok: true } : refusal('no se pudo escribir el almacén de chats');
      }),

    async existsSync(id: string): Promise<ExistsAnswer> {
      try {
        const chats = await writer.inTurn(writer.readChats);
        if (!chats) return ABSENT;
        const conversation = chatIn(chats, id) ?? null;
        return { ok: true, exists: conversation !== null, conversation };
      } catch (failure) {
        return codeOf(failure) ? ABSENT : refusal(messageOf(failure));
      }
    },

    /**
     * Which done lines stand in the file. It is read in turn, because a plain save answers before it writes and its
     * line would be reported missing.
     */
    linesOnDisk: (asked: string[]) =>
      writer.inTurn(async (): Promise<Answer<{ lines: string[] }, { lines: [] }>> => {
        try {
          writer.requireDurable();
          const keys = lineKeysOf(asked);
          return { ok: true, lines: keys.size > 0 ? linesIn((await writer.readChats()) ?? [], keys) : [] };
        } catch (failure) {
          return { ...refusal(codeOf(failure) ? 'error' : messageOf(failure)), lines: [] };
        }
      }),
  };
}
