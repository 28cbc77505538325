// The time in the trash has run out: the page empties its own copies of those cards, as the main process did on disk.
import { attempt } from '../../../base/answer.ts';
import { recordOf } from '../../../base/json.ts';
import { cardIds } from '../../document.ts';
import { purgaInstantaneas } from '../../purge/walk.ts';
import { keptCards, tombstonesOf } from '../../trash.ts';
import type { SessionCore } from '../ports.ts';
import { keepPendingStep } from '../undo/pending.ts';
import { scrubKeptPhotos, scrubUndoRing } from './photos.ts';
import { nameSearch } from './search.ts';
import { createStoredCopies, type Purger } from './stored.ts';

type Marks = Record<string, unknown> | null;

export function createApplication(core: SessionCore, kbApuntaPurgadas: (ids: Iterable<string>) => void) {
  const { chats, clock, live, parts, state, storage } = core;
  /** Notices that came before the chats were there. */
  const _kbPurgaDiferida: { ids: string[]; marcas: Marks }[] = [];

  /**
   * A card on a board is never emptied. One that was deleted again since has a newer tombstone than the one that was
   * confirmed, and without a confirmation its two days count.
   */
  function purgeable(ids: readonly string[], marks: Marks): Set<string> {
    const alive = new Set(cardIds(live.KB));
    const tombstones = tombstonesOf(live.KB);
    const kept = keptCards(live.KB, clock.now());
    const isDue = (id: string) =>
      marks && Object.hasOwn(marks, id) ? !tombstones.has(id) || tombstones.get(id) === marks[id] : !kept.has(id);
    return new Set(ids.filter((id) => !alive.has(id) && isDue(id)));
  }

  /** The register is part of the board, but no edit: an undo must not stop at it. */
  function record(purged: ReadonlySet<string>): void {
    const { purgadas } = live.KB;
    kbApuntaPurgadas(purged);
    if (JSON.stringify(purgadas) === JSON.stringify(live.KB.purgadas)) return;
    const before = JSON.stringify({ ...live.KB, purgadas });
    if (state._kbLastSaved === before) state._kbLastSaved = JSON.stringify(live.KB);
  }

  /** False when page storage may still hold a snapshot. */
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

  /** The main process reports a card until the disk has the board without its tombstone. */
  function release(purged: ReadonlySet<string>): void {
    const tombstones = recordOf(live.KB.tombstones);
    const released = [...purged].filter((id) => Object.hasOwn(tombstones, id));
    for (const id of released) delete tombstones[id];
    if (released.length > 0) writeBoard();
  }

  /** Such a write adds no undo step, and an edit that waits for its own must not lose it. */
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
