import type { SaveIntent } from '../channels.ts';
import type { Meeting } from '../lineage.ts';
import type { StoredBoardDocument } from '../records.ts';

/** What a send is for. An ordinary save has none, and travels as "tick". */
export type WriteIntent = Exclude<SaveIntent, ''> | 'tick';

/** Every field of the store's answers, and the page's own. */
export interface SendResult {
  ok: boolean;
  /** The bridge cannot save a board: page storage is the only copy. */
  sinApi?: true;
  /** There was nothing to send. */
  sinCambios?: true;
  /** The board is on its way, or will be. */
  pendiente?: true;
  /** How the send that is on its way ends. It may itself be on its way, with a retry. Never rejects. */
  promesa?: Promise<SendResult>;
  /** The disk's document has taken the place of the page's. */
  adoptado?: true;

  pending?: true;
  readOnly?: true;
  why?: string;
  conflict?: true;
  externo?: true;
  rejected?: string;
  error?: string;
  gen?: number;
  docId?: string;
  hash?: string;
  value?: StoredBoardDocument | null;
  meeting?: Meeting;
  dirsync?: false;
  partial?: true;
}
