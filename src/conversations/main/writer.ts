// The one lock on the file. Writes and reads take turns, and all who ask while a write runs share the next one.

import { attemptAsync, codeOf, messageOf } from '../../base/answer.ts';
import { type Cancel, within } from '../../base/clock.ts';
import { pacing } from '../../base/main/pace.ts';
import { createQueue } from '../../base/queue.ts';
import { MiB } from '../../base/sizes.ts';
import { clearConvMove, rootIsThere } from '../../workspaces/main/index.ts';
import type { Conversation } from '../records.ts';
import { waits } from '../waits.ts';
import type { Receipt } from './checkpoint-cache.ts';
import type { EncodedList } from './encoder.ts';
import type { StoreParts } from './parts.ts';
import { sizeOf } from './pieces.ts';
import type { PurgeFilter } from './ports.ts';
import { CONV_MAX, FileChanged } from './store-file.ts';
import { RootAway, type TakeIn } from './take-in.ts';

export const NOT_DURABLE = 'El historial no tiene un guardado durable';

const TOO_BIG = 'EFBIG';

const TRIES = 5;

interface Written {
  chats: Conversation[];
  /** What tells the written file from any other, in web mode only. */
  identity?: string;
  /** Set when their file did not take them, and the profile holds those that it lacks. */
  isAside?: boolean;
}

interface ReadBack {
  /** The chats on disk; nothing when the file is missing. */
  disk: Conversation[] | undefined;
  /** The proof in web mode, when the file that was read is the one that was written. */
  receipt?: Receipt;
}

interface Round {
  wantsReadBack: boolean;
  done: Promise<{ written?: Written; readBack?: Promise<ReadBack> }>;
}

function troubleOf(failure: unknown) {
  const code = codeOf(failure);
  if (code === TOO_BIG) return 'too-big';
  return code === 'ENOSPC' || code === 'EDQUOT' ? 'disk-full' : 'write-failed';
}

export function createWriter(parts: StoreParts, purgeFilter: PurgeFilter, takeIn: TakeIn) {
  const { context, state, file, copies, unsaved, deleted, versions, encoder, notices, checkpoints } = parts;
  const { clock } = context.services;
  const inTurn = createQueue();
  /** The turns of what is kept in the profile: a quit keeps what it can beside a write that hangs. */
  const asideInTurn = createQueue();
  let waiting: Round | undefined;
  let writing = false;
  let failed = false;
  /** The list of which the profile holds whatever the file lacks. */
  let kept: Conversation[] | undefined;
  let cancelRetry: Cancel | undefined;

  const earlierTurns = () => inTurn(() => {});
  const isBusy = () => writing || waiting !== undefined;
  /**
   * Whether the file is known to be out of reach. The user has been told why nothing is written there, so only the loss
   * of the way out is news.
   */
  const isOutOfReach = () => state.isUnread || !rootIsThere(context);

  async function encodeList(chats: Conversation[]): Promise<EncodedList> {
    const filter = await attemptAsync(() => purgeFilter.current());
    return encoder.encode(chats, state.strays, filter, pacing(clock));
  }

  async function writeOnce(): Promise<Written> {
    const chats = state.convFull;
    const list = await encodeList(chats);
    const size = sizeOf(list.pieces);
    if (size > CONV_MAX) {
      const why = `the chats take ${Math.round(size / MiB)} MB, over the ${CONV_MAX / MiB} MB safety cap`;
      throw Object.assign(new Error(why), { code: TOO_BIG });
    }
    const before = file.chats();
    const identity = await file.write(list, chats);
    versions.follow(before, chats);
    return { chats, identity };
  }

  /** Writes the list. What another program has written meanwhile is taken in first, so it is never replaced unread. */
  async function writeList(): Promise<Written> {
    let isTakenIn = file.isKnown() && unsaved.isTakenIn();
    for (let left = TRIES; ; left--) {
      try {
        if (!isTakenIn) await takeIn();
        state.unwritten = false;
        return await writeOnce();
      } catch (failure) {
        if (!(failure instanceof FileChanged) || left === 0) throw failure;
        isTakenIn = false;
      }
    }
  }

  async function tryWrite(): Promise<Written | undefined> {
    cancelRetry?.();
    state.unwritten = false;
    try {
      if (!rootIsThere(context)) throw new RootAway();
      const written = await writeList();
      await deleted.write();
      await copies.setAside();
      // A quit may have kept what was said during this write.
      if (!state.unwritten) {
        unsaved.clear();
        kept = undefined;
      }
      notices.written();
      if (state.rebaseUnwritten && !copies.isWaiting()) clearConvMove(context);
      state.rebaseUnwritten = false;
      return written;
    } catch (failure) {
      markChanged();
      // What is kept aside is what the file lacks, and another program may have taken chats from it.
      if (!isOutOfReach()) await attemptAsync(takeIn);
      if (!isOutOfReach()) notices.writeFailed(troubleOf(failure), messageOf(failure));
      const isSoonOver = failure instanceof FileChanged || isOutOfReach();
      cancelRetry = clock.after(isSoonOver ? waits.lookAgain : waits.writeAgain, writeUnwritten);
      return undefined;
    }
  }

  /** Keeps in the profile what the file lacks, and answers it: another disk may have room, or be there. */
  const keepAside = () =>
    asideInTurn(async (): Promise<Written | undefined> => {
      const saved = new Set(file.heldChats());
      const list = state.convFull;
      const chats = list.filter((chat) => !saved.has(chat));
      try {
        if (kept !== list) await unsaved.keep(chats, await encodeList(list), deleted.all());
        kept = list;
        if (isOutOfReach()) notices.written();
        return { chats, isAside: true };
      } catch (failure) {
        kept = undefined;
        if (isOutOfReach()) notices.writeFailed(troubleOf(failure), messageOf(failure));
        return undefined;
      }
    });

  const readFile = () => file.read({ pause: pacing(clock), parse: JSON.parse });

  /** Reads what the disk holds, with what waits in the profile. Nothing when there is no file. To be asked in turn. */
  async function readChats(): Promise<Conversation[] | undefined> {
    const [stored, aside] = [await readFile(), await unsaved.read(pacing(clock))];
    if (aside.length === 0) return stored;
    const ids = new Set(aside.map(({ id }) => id));
    return [...(stored ?? []).filter((chat) => !ids.has(chat.id) && !deleted.isDeleted(chat)), ...aside];
  }

  async function readBack({ identity, isAside }: Written): Promise<ReadBack> {
    if (isAside) return { disk: await unsaved.read(pacing(clock)) };
    if (!checkpoints) return { disk: await readFile() };
    const receipt = await checkpoints.read(readFile);
    return { disk: receipt.data, receipt: receipt.identity === identity ? receipt : undefined };
  }

  /**
   * Writes and, if anyone wants it, reads back. That belongs to the same turn, so a proof waits for one write however
   * many follow it.
   */
  async function play(round: Round): Round['done'] {
    waiting = undefined;
    writing = true;
    let written = await tryWrite();
    failed = !written;
    written ??= await keepAside();
    // Only the file itself counts as durable there.
    if (failed && context.modes.ZUV_WEB_MODE) written = undefined;
    const reading = written && round.wantsReadBack ? readBack(written) : undefined;
    await attemptAsync(() => reading);
    writing = false;
    return { written, readBack: reading };
  }

  function markChanged(): void {
    checkpoints?.invalidate();
    state.unwritten = true;
  }

  /** The write that will carry the list as it is now. */
  function nextRound(): Round {
    markChanged();
    if (!waiting) {
      const round: Round = { wantsReadBack: false, done: inTurn(() => play(round)) };
      waiting = round;
    }
    return waiting;
  }

  function writeUnwritten(): void {
    if (state.unwritten) nextRound();
  }

  /** Takes in what another program has written. Costs one look at the file's status when there is nothing. */
  async function look(): Promise<void> {
    const isTaken = await inTurn(() => attemptAsync(() => takeIn().then(() => true)));
    if (isTaken) writeUnwritten();
  }

  /** Whether all is written. This may be the last moment before a quit, so nothing is left to exist in memory alone. */
  async function caughtUp(): Promise<boolean> {
    writeUnwritten();
    await earlierTurns();
    if (!failed) await look();
    return inTurn(() => !failed);
  }

  async function keepUnsaved(): Promise<boolean> {
    const saved = await within(clock, waits.hangingWrite, caughtUp(), undefined);
    // A network drive that no longer answers holds up the write, and all that wait for it. The profile lies elsewhere.
    if (saved === undefined) await keepAside();
    return saved || kept !== undefined;
  }

  function requireDurable(): void {
    if (context.modes.ZUV_WEB_MODE && (failed || state.isUnread)) throw new Error(NOT_DURABLE);
  }

  return {
    inTurn,
    readChats,
    look,

    /**
     * Takes in what another program has written, while nothing else is under way. A write that failed has its own next
     * time, unless it waits for the file to be readable again.
     */
    async lookWhenIdle(): Promise<void> {
      const isDue = state.isUnread || ((state._convCargado || state.isPartial) && !state.unwritten);
      if (isDue && !isBusy()) await look();
    },

    markChanged,
    requireDurable,
    writeConvFull: (): void => void nextRound(),
    convWriteFailed: () => failed && !waiting,

    /** Writes the list, and answers whether that landed. */
    write: async () => Boolean((await nextRound().done).written),

    /**
     * Writes the list and reads it back. Answers the chats that were written and what the file then held; nothing when
     * the write failed.
     */
    async writeAndReadBack(): Promise<(ReadBack & { written: Conversation[] }) | undefined> {
      const round = nextRound();
      round.wantsReadBack = true;
      const { written, readBack } = await round.done;
      return written && readBack && { written: written.chats, ...(await readBack) };
    },

    /** Whether the file holds what memory holds, and nothing is under way. */
    isSettled: () => !isBusy() && !state.unwritten,

    caughtUp,

    keepUnsaved,

    async convFlushedRef(): Promise<void> {
      await caughtUp();
      while (isBusy()) await earlierTurns();
      requireDurable();
    },
  };
}

export type Writer = ReturnType<typeof createWriter>;
