import type { Cancel } from '../../base/clock.ts';
import type { Board, BoardColumn, BoardDocument, KanbanCard } from '../records.ts';
import type { WriteIntent } from './answer.ts';

/** The one document that the page shows and changes. It is replaced as a whole only at the start. */
export interface LiveBoard {
  KB: BoardDocument;
}

/** What a deletion took out of the live board: the very objects, by their ids. */
export interface Removed {
  tarjetas?: Record<string, KanbanCard>;
  columnas?: Record<string, BoardColumn>;
  tableros?: Record<string, Board>;
}

/** What the page knows of the board on disk. `readOnly` may come on top of a confirmed state. */
export interface DiskState {
  ok: boolean;
  gen?: number;
  /** No data root yet. */
  pending?: true;
  readOnly?: true;
  why?: string;
}

/** Shared by the parts of a session. Never stored. */
export interface SessionState {
  /** The JSON text of the board as it was last written, adopted or restored. The next undo goes back to it. */
  _kbLastSaved: string | null;
  /** The save at the end of the tick. */
  _kbWriteT: Cancel | null;
  /** The typing path: its trailing save, and when it last saved. */
  _kbDiskT: Cancel | null;
  _kbDiskAt: number;

  _kbDisco: DiskState | null;
  /** The one timer of a send to the disk, and what it will say it is for. */
  _kbDiscoT: Cancel | null;
  _kbDiscoIntent: WriteIntent | null;
  /** Sends whose answer has not come. */
  _kbEnVueloN: number;
  _kbUltEnvioAt: number;
  /** The last write of the copy in page storage failed. */
  _kbCacheRota: boolean;
  /** When a large board that the disk had refused last went there. */
  _kbRefusedAt: number;
  /** The highest generation seen. It only rises, but for another document's. */
  _kbGenMax: number;
  /** The generation, a colon and the hash of the bytes last confirmed or adopted. */
  _kbHashVisto: string;
  /** The board's text that the disk is known to hold; null when the page cannot tell. */
  _kbUltimoEnviado: string | null;
  /** The text of the last save that the disk confirmed. No later failure clears it. */
  _kbUltimoConfirmado: string | null;
  /**
   * The board's text on which page and disk last agreed: whoever sets `_kbUltimoEnviado` to a text sets this too. No
   * failure clears it, because merging with another writer's board needs it after one.
   */
  _kbBase: string | null;
  /**
   * Texts sent since page and disk last agreed, the newest last, without those that were refused. The disk may hold one
   * of them although its answer is late or was lost.
   */
  _kbEnviados: string[];
  _kbAvisoDisco: boolean;
  _kbAvisoAt: number;

  /** Set while a deletion is being written. */
  _kbRetiradosUltimos: Removed | null;

  /** The undo ring: whole boards as JSON texts, the newest last. */
  kbUndo: string[];
  /** The ids of what came into the board from elsewhere since the start. No undo takes it away. */
  _kbAjenas: Set<string>;
  /** Deleted cards that an undo has put back, by their former ids: the ids that they have now. */
  _kbVueltas: ReadonlyMap<string, string>;
  /** When a write last added a step. */
  _kbUndoAt: number;
  /** The editor has opened a record, and its first save adds a step at any rate. */
  _kbUndoUser: boolean;

  /** Purged cards and the time of their first purge; null before the first use. */
  _kbPurgadas: Map<string, number> | null;
}

export function createSessionState(): SessionState {
  return {
    _kbLastSaved: null,
    _kbWriteT: null,
    _kbDiskT: null,
    _kbDiskAt: 0,
    _kbDisco: null,
    _kbDiscoT: null,
    _kbDiscoIntent: null,
    _kbEnVueloN: 0,
    _kbUltEnvioAt: 0,
    _kbCacheRota: false,
    _kbRefusedAt: 0,
    _kbGenMax: 0,
    _kbHashVisto: '',
    _kbUltimoEnviado: null,
    _kbUltimoConfirmado: null,
    _kbBase: null,
    _kbEnviados: [],
    _kbAvisoDisco: false,
    _kbAvisoAt: 0,
    _kbRetiradosUltimos: null,
    kbUndo: [],
    _kbAjenas: new Set(),
    _kbVueltas: new Map(),
    _kbUndoAt: 0,
    _kbUndoUser: false,
    _kbPurgadas: null,
  };
}
