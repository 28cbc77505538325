import type { Cancel } from '../base/clock.ts';

/** What the layout writer knows of the document on disk and of its own saves. */
export interface WriterState {
  /** The number of saves whose answer has not arrived. While there is one, no save counts as unchanged. */
  _kbUiEnVuelo: number;
  /** The one pending timer: the debounce or the retry. */
  _kbUiT: Cancel | null;
  /** The generation on which the next save is based. Null until the first save takes it from `zuvUiRev`. */
  _kbUiRev: number | null;
  /** The JSON text of the keys last confirmed on disk. Null after a failed save, so that the next is never skipped. */
  _kbUiUltimo: string | null;
  /** The highest generation seen. It only rises. */
  _kbUiGenMax: number;
  /** The generation, a colon and the hash of the document last seen. */
  _kbUiHashVisto: string;
  /** When the warning that the layout cannot be saved was last shown. */
  _kbUiAvisoAt: number;
}

export function createWriterState(): WriterState {
  return {
    _kbUiEnVuelo: 0,
    _kbUiT: null,
    _kbUiRev: null,
    _kbUiUltimo: null,
    _kbUiGenMax: 0,
    _kbUiHashVisto: '',
    _kbUiAvisoAt: 0,
  };
}
