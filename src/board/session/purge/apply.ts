// The time in the trash has run out: the page empties its own copies of those cards, as the main process did on disk.
import { attempt } from '../../../base/answer.ts';
import { parseJson, recordOf, textOf } from '../../../base/json.ts';
import { literally } from '../../../base/prose.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../../base/storage.ts';
import { cardIds } from '../../document.ts';
import { purgaInstantaneas, SNAPSHOT_KEY } from '../../purge/walk.ts';
import { keptCards, tombstonesOf } from '../../trash.ts';
import type { SessionCore } from '../ports.ts';
import { keepFromUndo } from '../undo/made.ts';
import { keepPendingStep } from '../undo/pending.ts';
import { KEPT_PHOTOS, kbSinTarjetas, photosIn } from '../undo/photos.ts';

/** Whether a board's text may hold one of these cards. Its tombstones name them as well, and do not count. */
function cardSearch(ids: Iterable<string>): (board: string) => boolean {
  const names = Array.from(ids, (id) => literally(JSON.stringify(id).slice(1, -1))).join('|');
  const pattern = new RegExp(`"(?:${names})":\\{|"id":"?(?:${names})[",}]`);
  return (board) => pattern.test(board);
}

/** Takes the purged cards out of the undo steps. One that an undo has put back stays, though no step knows it now. */
function scrubUndoRing({ state }: SessionCore, ids: ReadonlySet<string>): void {
  keepFromUndo(
    state,
    [...ids].flatMap((id) => state._kbVueltas.get(id) ?? []),
  );
  const mayHold = cardSearch(ids);
  state.kbUndo = state.kbUndo.flatMap((photo) => (mayHold(photo) ? (kbSinTarjetas(photo, ids) ?? []) : photo));
}

/** Takes the purged cards out of the undo steps that page storage keeps. */
function scrubKeptPhotos({ storage }: SessionCore, ids: ReadonlySet<string>): void {
  const text = readStored(storage, KEPT_PHOTOS);
  if (text === null) return;
  const fotos = photosIn(parseJson(text)).flatMap((photo) => {
    const json = kbSinTarjetas(textOf(photo.json), ids);
    return json ? { ...photo, json } : [];
  });
  const next = fotos.length > 0 ? JSON.stringify({ fotos }) : null;
  // What cannot be cleaned must not stay.
  if (next !== text && !writeStored(storage, KEPT_PHOTOS, next)) writeStored(storage, KEPT_PHOTOS, null);
}

/**
 * Whether a JSON text, or one inside it, may name one of these cards. Parsing all the long texts would hold the page,
 * and most of them name none.
 */
function nameSearch(ids: Iterable<string>): (text: string) => boolean {
  const names = [...ids];
  // Texts inside texts quote such a name in many ways.
  if (names.some((name) => /[^\w-]/.test(name))) return () => true;
  const pattern = new RegExp(`${names.join('|')}|\\\\u`);
  return (text) => pattern.test(text);
}

/** The messages that wait in a queue, and the chats of manager and loops, as page storage keeps them. */
const QUEUES = ['zuvQueue', 'panelQueues', 'loopChatQueue'];
const HISTORIES = ['zuvHistory', 'zuvHistory:recent', 'loopChatHistory'];

/** Empties the snapshots of the purged cards in place, and answers how many there were. */
type Purger = (holder: unknown) => number;

/** The copies of purged cards that lie in page storage, with its queues and chats. */
function createStoredCopies(storage: KeyValueStorage, purge: Purger, namesPurged: (text: string) => boolean) {
  function cleanQueue(key: string): void {
    const text = readStored(storage, key);
    if (!text) return;
    const queue = parseJson(text);
    // Nobody can read it, and nobody could ever empty it.
    if (queue === undefined && text.includes(SNAPSHOT_KEY)) writeStored(storage, key, null);
    else if (purge(queue) > 0) writeStored(storage, key, JSON.stringify(queue));
  }

  function isClean(key: string): boolean {
    const text = attempt(() => storage.getItem(key));
    if (text === undefined) return false;
    if (!text || !namesPurged(text)) return true;
    const value = parseJson(text);
    return value === undefined ? !text.includes(SNAPSHOT_KEY) : purge(value) === 0;
  }

  return {
    cleanQueues(): void {
      for (const key of QUEUES) cleanQueue(key);
    },
    historiesAreClean: () => HISTORIES.every(isClean),
    areClean: () => [...HISTORIES, ...QUEUES].every(isClean),
  };
}

type Marks = Record<string, unknown> | null;

export function createPurging(core: SessionCore, kbApuntaPurgadas: (ids: Iterable<string>) => void) {
  const { chats, clock, live, parts, state, storage } = core;
  /** Notices that came before the chats were there. */
  const _kbPurgaDiferida: { ids: string[]; marcas: Marks }[] = [];

  /**
   * Which of these cards may be emptied. One on a board never is. One that was deleted again since has a newer
   * tombstone than the one that was confirmed, and without a confirmation its two days count.
   */
  function purgeable(ids: readonly string[], marks: Marks): Set<string> {
    const alive = new Set(cardIds(live.KB));
    const tombstones = tombstonesOf(live.KB);
    const kept = keptCards(live.KB, clock.now());
    const isDue = (id: string) =>
      marks && Object.hasOwn(marks, id) ? !tombstones.has(id) || tombstones.get(id) === marks[id] : !kept.has(id);
    return new Set(ids.filter((id) => !alive.has(id) && isDue(id)));
  }

  /**
   * Notes purged cards in the board's register. That is part of the board, but no edit: an undo must not stop at it.
   */
  function record(purged: ReadonlySet<string>): void {
    const { purgadas } = live.KB;
    kbApuntaPurgadas(purged);
    if (JSON.stringify(purgadas) === JSON.stringify(live.KB.purgadas)) return;
    const before = JSON.stringify({ ...live.KB, purgadas });
    if (state._kbLastSaved === before) state._kbLastSaved = JSON.stringify(live.KB);
  }

  /** Empties the snapshots of purged cards. False when page storage may still hold a snapshot. */
  function emptySnapshots(purged: ReadonlySet<string>): boolean {
    const tombstoned = [...tombstonesOf(live.KB).keys()].filter((id) => !purged.has(id));
    const kept = new Set([...cardIds(live.KB), ...tombstoned]);
    const purge: Purger = (holder) => purgaInstantaneas([holder], purged, kept, { inPlace: true });
    const stored = createStoredCopies(storage, purge, nameSearch(purged));
    const changes = purge(chats.inMemory());
    stored.cleanQueues();
    const isSaved = (changes === 0 && stored.historiesAreClean()) || chats.save();
    return isSaved && stored.areClean();
  }

  /**
   * Removes the tombstones of purged cards. The main process reports a card until the disk has the board without its
   * tombstone.
   */
  function release(purged: ReadonlySet<string>): void {
    const tombstones = recordOf(live.KB.tombstones);
    const released = [...purged].filter((id) => Object.hasOwn(tombstones, id));
    for (const id of released) delete tombstones[id];
    if (released.length > 0) writeBoard();
  }

  /** Writes the board after a purge. That adds no undo step, and an edit that waits for its own must not lose it. */
  function writeBoard(): void {
    keepPendingStep(core);
    parts.saveKanban();
    parts.kbWriteNow('purge', true);
  }

  function kbAplicaPurga(ids: readonly string[], marcas: Marks = null): void {
    if (!chats.areLoaded()) {
      _kbPurgaDiferida.push({ ids: [...ids], marcas });
      return;
    }
    const purged = purgeable(ids, marcas);
    if (purged.size === 0) return;
    record(purged);
    const isGone = attempt(() => emptySnapshots(purged));
    attempt(() => chats.redrawPurged(purged));
    attempt(() => scrubUndoRing(core, purged));
    attempt(() => scrubKeptPhotos(core, purged));
    if (isGone) release(purged);
  }

  return {
    kbAplicaPurga,
    applyDeferredPurges(): void {
      for (const { ids, marcas } of _kbPurgaDiferida.splice(0)) attempt(() => kbAplicaPurga(ids, marcas));
    },
    kbRetiraLapidasIncoherentes(): void {
      if (parts.kbLapidasCoherentes()) writeBoard();
    },
  };
}
