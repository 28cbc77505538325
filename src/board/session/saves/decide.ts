// What the store's answer to a save means. Sends overlap, so an answer may be older than what the page already knows.
import { docsDistintos } from '../../../base/identity.ts';
import type { NoRootYet } from '../../../workspaces/stored.ts';
import type { BoardConflict, BoardSaveAnswer } from '../../channels.ts';
import type { StoredBoardDocument } from '../../records.ts';
import { waits } from './waits.ts';

export type StoreAnswer = BoardSaveAnswer | NoRootYet;

export interface Known {
  /** The generation that the live board rests on, and its identity. */
  rev: number;
  docId?: string;
  /** Whether this page sent the document itself, and has not heard of it yet. */
  isOwn(document: StoredBoardDocument): boolean;
}

export interface Sent {
  baseGen: number;
  /** The save was itself sent because of a conflict. */
  retry: boolean;
  /** Nothing was sent: the page only looked at what another program has written, as it may do all the time. */
  isLook?: true;
}

/**
 * - `confirm`: the disk holds what was sent.
 * - `moveOn`: nobody else's work is on the disk, and the next save builds on its generation.
 * - `unite`: another writer's changes come into the live board. `adopt`: the same, for a file put there from outside.
 * - `replace`: the folder holds another board, which takes the place of the live one.
 * - `keepOlder`: the file is an older copy of this board, which stays.
 * - `takeBack`: the good board replaces the emptied one.
 */
export type Change = 'confirm' | 'moveOn' | 'unite' | 'adopt' | 'replace' | 'keepOlder' | 'takeBack';

export interface Next {
  change?: Change;
  /** The live board is sent again at once. */
  resend?: true;
  /** The live board is sent again after so many ms at the latest. */
  retryIn?: number;
  /** Why the board is not on the disk. */
  warning?: string;
  /** No ordinary save tries again before the store has been read. */
  latch?: true;
  /** What the page knows of the disk holds still. */
  stillKnown?: true;
}

export const REASONS = {
  busy: 'otro proceso está escribiendo el tablero (conflicto de revisión); se reintenta',
  emptied: 'se ha impedido vaciar el tablero sin un borrado tuyo',
  tooBig: 'el tablero pesa más de 64 MB (imágenes en tarjetas): quita imágenes',
  invalid: 'el disco no acepta el formato de este tablero: sigue guardado en este navegador',
};

function settleConflict(answer: BoardConflict, sent: Sent, known: Known): Next {
  const { gen, value, externo, meeting } = answer;
  if (sent.baseGen !== known.rev && gen <= known.rev) return { stillKnown: true, retryIn: waits.afterConflict };
  if (value && !externo && known.isOwn(value)) return { change: 'moveOn', resend: true };

  const again: Next = sent.retry ? { retryIn: waits.afterConflict, warning: REASONS.busy } : { resend: true };
  if (!value) return { change: 'moveOn', ...again };
  if (docsDistintos(value, known)) return { change: 'replace' };
  if (meeting?.isOlder ?? gen < known.rev) return { change: 'keepOlder', ...again };
  return { change: externo && !sent.isLook ? 'adopt' : 'unite', ...again };
}

export function decide(answer: StoreAnswer | null | undefined, sent: Sent, known: Known): Next {
  if (!answer) return {};
  if (answer.ok) return answer.gen > known.rev ? { change: 'confirm', stillKnown: true } : { stillKnown: true };
  if (answer.conflict) return settleConflict(answer, sent, known);
  if (answer.pending) return { retryIn: waits.retry };
  if (answer.readOnly) return { latch: true, retryIn: waits.readOnly, warning: answer.why };
  if (answer.rejected === 'empty') return { change: 'takeBack', warning: REASONS.emptied };
  if (answer.error === 'too-big') return { warning: REASONS.tooBig };
  if (answer.error === 'invalid') return { warning: REASONS.invalid };
  return { retryIn: waits.retry, warning: answer.error };
}
