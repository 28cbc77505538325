// A write of the live board: its undo step, its copy in page storage, and the send to the disk.
import type { BoardDocument } from '../../records.ts';
import type { SendResult, WriteIntent } from '../answer.ts';
import type { SessionCore } from '../ports.ts';
import { cacheUnsaved } from './cache.ts';
import { msSince, waits } from './waits.ts';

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

  /** Adds the undo step of a write. An undo adds none itself, a purge is no edit, and a deletion has its step already. */
  function keepStep(text: string, intent: WriteIntent | null): void {
    const before = state._kbLastSaved;
    if (intent === 'undo' || intent === 'purge' || intent === 'delete' || before === null || before === text) return;
    if (screen.isEditing() && msSince(clock, state._kbUndoAt) <= waits.undoWhileEditing) return;
    state._kbUndoAt = clock.now();
    parts.pushUndo(before);
  }

  function write(text: string, intent: WriteIntent | null, sync: boolean): boolean | SendResult {
    keepStep(text, intent);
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
      return write(liveText(), intent, sync);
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
