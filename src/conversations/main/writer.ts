// The one lock on the file. Writes and reads take turns, and all who ask while a write runs share the next one.

import { attempt, attemptAsync, codeOf, messageOf } from '../../base/answer.ts';
import type { Cancel } from '../../base/clock.ts';
import { pacing } from '../../base/main/pace.ts';
import { createQueue } from '../../base/queue.ts';
import { MiB } from '../../base/sizes.ts';
import { clearConvMove } from '../../workspaces/main/index.ts';
import type { Conversation } from '../records.ts';
import { waits } from '../waits.ts';
import type { Receipt } from './checkpoint-cache.ts';
import type { StoreParts } from './parts.ts';
import { sizeOf } from './pieces.ts';
import type { PurgeFilter } from './ports.ts';
import { CONV_MAX, type DiskRead } from './store-file.ts';

export const NOT_DURABLE = 'El historial no tiene un guardado durable';

const TOO_BIG = 'EFBIG';

interface Written {
  chats: Conversation[];
  /** In web mode only. */
  identity?: string;
}

interface ReadBack {
  disk: DiskRead;
  /** In web mode, when the file that was read is the one that was written. */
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

export function createWriter(parts: StoreParts, purgeFilter: PurgeFilter) {
  const { context, state, file, encoder, notices, checkpoints } = parts;
  const { clock } = context.services;
  const inTurn = createQueue();
  let waiting: Round | undefined;
  let writing = false;
  let failed = false;
  let cancelRetry: Cancel | undefined;

  const earlierTurns = () => inTurn(() => {});
  const isBusy = () => writing || waiting !== undefined;

  async function writeList(): Promise<Written> {
    const chats = state.convFull;
    const filter = attempt(() => purgeFilter.current());
    const pieces = await encoder.encode(chats, state.strays, filter, pacing(clock));
    const size = sizeOf(pieces);
    if (size > CONV_MAX) {
      const why = `the chats take ${Math.round(size / MiB)} MB, over the ${CONV_MAX / MiB} MB safety cap`;
      throw Object.assign(new Error(why), { code: TOO_BIG });
    }
    let overForeign = false;
    const identity = await file.write(pieces, chats, (copy) => {
      overForeign = true;
      notices.replaced(`its version is kept as ${copy}`);
    });
    notices.written({ overForeign });
    if (state.rebaseUnwritten) clearConvMove(context);
    state.rebaseUnwritten = false;
    return { chats, identity };
  }

  async function tryWrite(): Promise<Written | undefined> {
    cancelRetry?.();
    state.unwritten = false;
    try {
      return await writeList();
    } catch (failure) {
      markChanged();
      notices.writeFailed(troubleOf(failure), messageOf(failure));
      cancelRetry = clock.after(waits.writeAgain, writeUnwritten);
      return undefined;
    }
  }

  async function readBack({ identity }: Written): Promise<ReadBack> {
    if (!checkpoints) return { disk: await file.read() };
    const receipt = await checkpoints.read(file.read);
    return { disk: receipt.data, receipt: receipt.identity === identity ? receipt : undefined };
  }

  /** The read-back belongs to the same turn, so a proof waits for one write however many follow it. */
  async function play(round: Round): Round['done'] {
    waiting = undefined;
    writing = true;
    const written = await tryWrite();
    failed = !written;
    const reading = written && round.wantsReadBack ? readBack(written) : undefined;
    await attemptAsync(() => reading);
    writing = false;
    return { written, readBack: reading };
  }

  function markChanged(): void {
    checkpoints?.invalidate();
    state.unwritten = true;
  }

  /** The write that will carry the list as it is now; none while the store is read-only. */
  function nextRound(): Round | undefined {
    markChanged();
    if (state.convStoreReadOnly) return undefined;
    if (!waiting) {
      const round: Round = { wantsReadBack: false, done: inTurn(() => play(round)) };
      waiting = round;
    }
    return waiting;
  }

  function writeUnwritten(): void {
    if (state.unwritten) nextRound();
  }

  /**
   * For a file that no longer holds the last write. Another program's may be the newer one, so it stays and ours goes
   * beside it; where that fails, or the file is gone, ours is written again.
   */
  function rescueLastWrite(): void {
    if (state.unwritten) return;
    try {
      const copy = file.keepLastWrite();
      if (copy) notices.replaced(`its version stays, and the one before is kept as ${copy}`);
    } catch {
      nextRound();
    }
  }

  /** This may be the last moment before a quit, so nothing is left to exist in memory alone. */
  async function caughtUp(): Promise<boolean> {
    writeUnwritten();
    await inTurn(async () => {
      if (await file.lostLastWrite()) rescueLastWrite();
    });
    return inTurn(() => !failed);
  }

  function requireDurable(): void {
    if (context.modes.ZUV_WEB_MODE && (state.convStoreReadOnly || failed)) throw new Error(NOT_DURABLE);
  }

  return {
    inTurn,
    markChanged,
    requireDurable,
    rescueLastWrite,
    writeConvFull: (): void => void nextRound(),
    convWriteFailed: () => failed && !waiting,

    /** Whether the write landed. */
    write: async () => Boolean((await nextRound()?.done)?.written),

    /** The chats that were written and what the file then held; nothing when the write failed. */
    async writeAndReadBack(): Promise<(ReadBack & { written: Conversation[] }) | undefined> {
      const round = nextRound();
      if (round) round.wantsReadBack = true;
      const { written, readBack } = (await round?.done) ?? {};
      return written && readBack && { written: written.chats, ...(await readBack) };
    },

    /** The file holds what memory holds, and nothing is under way. */
    isSettled: () => !isBusy() && !state.unwritten,

    caughtUp,

    async convFlushedRef(): Promise<void> {
      await caughtUp();
      while (isBusy()) await earlierTurns();
      requireDurable();
    },
  };
}

export type Writer = ReturnType<typeof createWriter>;
