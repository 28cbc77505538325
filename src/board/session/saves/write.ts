// A write of the live board: its undo step, its copy in page storage, and the send to the disk.
import { attempt } from '../../../base/answer.ts';
import { recordOf } from '../../../base/json.ts';
import type { BoardDocument } from '../../records.ts';
import { isAmong, sinTarjetas } from '../../without-cards.ts';
import type { SendResult, WriteIntent } from '../answer.ts';
import type { SessionCore } from '../ports.ts';
import type { Removed } from '../state.ts';
import { cacheUnsaved } from './cache.ts';
import { msSince, waits } from './waits.ts';

function removedCards({ tarjetas, tableros }: Removed): Set<string> {
  const boards = Object.values(tableros ?? {});
  return new Set([...Object.keys(tarjetas ?? {}), ...boards.flatMap(({ cards }) => Object.keys(cards))]);
}

const structureOf = (document: object) =>
  JSON.stringify({ ...document, rev: undefined, docId: undefined, tombstones: undefined, purgadas: undefined });

export function createWriting(core: SessionCore) {
  const { clock, live, parts, screen, state } = core;

  /**
   * Mends dates of tombstones that lie ahead, also in the text last written: no undo step may differ by nothing else.
   */
  function settleTombstones(): void {
    if (parts.kbAjustaLapidasFuturas() === 0 || state._kbLastSaved === null) return;
    const now = clock.now();
    const saved = JSON.parse(state._kbLastSaved) as BoardDocument;
    const current = new Map(Object.entries(live.KB.tombstones ?? {}));
    const dates = Object.entries(saved.tombstones ?? {}).map(([id, at]) => [
      id,
      at > now ? (current.get(id) ?? at) : at,
    ]);
    if (saved.tombstones) saved.tombstones = Object.fromEntries(dates);
    state._kbLastSaved = JSON.stringify(saved);
  }

  function addUndoStep(photo: string): void {
    state._kbUndoAt = clock.now();
    parts.pushUndo(photo);
  }

  /**
   * Adds the undo step of a deletion. A deleted column or board can come back, but never the cards that were deleted.
   */
  function addDeletionStep(before: string, hadEdits: boolean): void {
    const removed = state._kbRetiradosUltimos ?? {};
    if (!hadEdits && removed.tarjetas && !removed.columnas && !removed.tableros) return;
    const gone = removedCards(removed);
    const photo = recordOf(sinTarjetas(JSON.parse(before), isAmong(gone)));
    if (structureOf(photo) === structureOf(live.KB)) return;
    const text = gone.size > 0 ? JSON.stringify(photo) : before;
    if (state.kbUndo.at(-1) !== text) addUndoStep(text);
  }

  /** Adds the undo step of a write. An undo adds none itself, and a purge is no edit. */
  function keepStep(text: string, intent: WriteIntent | null, hadEdits: boolean): void {
    const before = state._kbLastSaved;
    if (intent === 'undo' || intent === 'purge' || before === null || before === text) return;
    if (intent === 'delete') attempt(() => addDeletionStep(before, hadEdits));
    else if (!screen.isEditing() || msSince(clock, state._kbUndoAt) > waits.undoWhileEditing) addUndoStep(before);
  }

  function write(text: string, intent: WriteIntent | null, sync: boolean, hadEdits = true): boolean | SendResult {
    keepStep(text, intent, hadEdits);
    state._kbLastSaved = text;
    const isCached = cacheUnsaved(core, text);
    const result = parts.kbEnviaADisco(text, { intent, sync });
    return sync ? result : isCached;
  }

  function liveText(): string {
    state._kbWriteT?.();
    state._kbWriteT = null;
    settleTombstones();
    return JSON.stringify(live.KB);
  }

  return {
    kbWriteNow(intent: WriteIntent | null = null, sync = false) {
      const hadEdits = state._kbWriteT !== null || state._kbDiskT !== null;
      return write(liveText(), intent, sync, hadEdits);
    },
    kbFlushDisk(): void {
      state._kbDiskT?.();
      Object.assign(state, { _kbDiskT: null, _kbDiskAt: clock.now() });
      const text = liveText();
      // What was taken back since the last write still stands in page storage, and may be due for the disk.
      const isSafe = text === state._kbUltimoEnviado && text === state._kbLastSaved && state._kbEnVueloN === 0;
      if (!isSafe) write(text, 'flush', true);
      core.flushLayout();
    },
  };
}
