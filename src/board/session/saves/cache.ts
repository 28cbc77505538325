// The board's copy in page storage, from which a page that died before its save begins again.
import { messageOf } from '../../../base/answer.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import type { Confirmed, SessionCore } from '../ports.ts';
import { msSince, waits } from './waits.ts';

/**
 * The largest copy that each save makes. Every start reads it, and a page stands still for the first one, so a larger
 * board is there only when no disk has it.
 */
const LARGEST_CACHED = 2_000_000;
/** The largest copy at all. Beside a still larger one there would be no room for chats and what they wait for. */
const LARGEST_KEPT = 12_000_000;

const TOO_BIG =
  '⚠ El tablero es demasiado grande para guardarse (imágenes en tarjetas). Quita imágenes para poder guardar.';
const NOT_SAVED = 'No se pudo guardar el tablero: ';

function tellOfOnlyCopy({ toast }: SessionCore, failure: unknown): void {
  const isFull = (failure as Error | null)?.name === 'QuotaExceededError' || /quota/i.test(messageOf(failure));
  toast(isFull ? TOO_BIG : NOT_SAVED + (messageOf(failure) || 'error'));
}

/**
 * Notes which of the disk's bytes the copy in page storage was built on. A start without that takes the disk's board.
 */
function markCopy(core: SessionCore): void {
  const { live, storage } = core;
  const { rev = 0 } = live.KB;
  const hash = knownHash(core, rev);
  const mark = hash ? `${rev}:${hash}` : null;
  if (mark !== readStored(storage, 'kanbanHash')) writeStored(storage, 'kanbanHash', mark);
}

/** Puts a text into page storage. Throws when it does not fit. */
function put({ state, storage }: SessionCore, text: string): void {
  // No page may end between the two with a mark that says too much.
  const isOnDisk = text === state._kbUltimoEnviado;
  if (!isOnDisk) writeStored(storage, 'kanbanOnDisk', null);
  storage.setItem('kanban', text);
  if (isOnDisk) writeStored(storage, 'kanbanOnDisk', 'yes');
}

/** Puts a text there unless it is too large. Without a main process there is no other copy, so any size is tried. */
function putSmall(core: SessionCore, text: string): void {
  if (core.api.kbSave && text.length > LARGEST_CACHED) {
    throw new RangeError('The board is too large for page storage.');
  }
  put(core, text);
}

/**
 * Keeps the board in page storage before it goes to the disk. A copy that cannot be written leaves the one before it:
 * without a data root that may be all there is.
 */
export function cacheUnsaved(core: SessionCore, text: string): boolean {
  const { api, state } = core;
  try {
    putSmall(core, text);
    markCopy(core);
    state._kbCacheRota = false;
  } catch (failure) {
    state._kbCacheRota = true;
    if (!api.kbSave) tellOfOnlyCopy(core, failure);
  }
  return !state._kbCacheRota;
}

/**
 * Keeps the board in page storage once the disk has its generation. No older copy stays under it, and `kanbanHash`
 * always tells of the copy that is there.
 */
export function cacheBoard(core: SessionCore, text: string, confirmed?: Confirmed): void {
  const { state, storage } = core;
  const mark = confirmed?.hash ? `${confirmed.gen}:${confirmed.hash}` : null;
  if (mark) state._kbHashVisto = mark;
  try {
    putSmall(core, text);
    if (mark) writeStored(storage, 'kanbanHash', mark);
  } catch {
    state._kbCacheRota = true;
    for (const key of ['kanban', 'kanbanHash']) writeStored(storage, key, null);
  }
}

/**
 * Keeps a board that the disk did not take, also one that is too large to be cached at each save. That is done only now
 * and then, unless `isLast`.
 */
export function keepRefused(core: SessionCore, isLast: boolean): void {
  const { clock, live, state } = core;
  if (!state._kbCacheRota || (!isLast && msSince(clock, state._kbRefusedAt) < waits.retry)) return;
  state._kbRefusedAt = clock.now();
  const text = JSON.stringify(live.KB);
  if (text.length > LARGEST_KEPT) return;
  try {
    put(core, text);
    markCopy(core);
    state._kbCacheRota = false;
  } catch {
    // The older copy stays, if there is one.
  }
}

export function knownHash({ state, storage }: SessionCore, gen: number): string | undefined {
  const prefix = `${gen}:`;
  const marks = [state._kbHashVisto, readStored(storage, 'kanbanHash')];
  return marks.find((mark) => mark?.startsWith(prefix))?.slice(prefix.length);
}
