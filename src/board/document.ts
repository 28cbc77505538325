// What the store knows of a board document. It may come from any earlier version or from another program, so nothing
// here throws on a malformed member: a list that is no list and a record that is no record count as empty.
import { type Fields, isRecord, recordOf, recordsOf } from '../base/json.ts';
import type { StoredBoardDocument } from './records.ts';

export function textIds(list: unknown): string[] {
  return recordsOf(list).flatMap(({ id }) => (typeof id === 'string' ? [id] : []));
}

function boardsOf(document: unknown): Fields[] {
  return recordsOf(recordOf(document).boards);
}

/** The ids of all cards: boards in order, cards in key order. */
export function cardIds(document: unknown): string[] {
  return boardsOf(document).flatMap((board) => Object.keys(recordOf(board.cards)));
}

export function isTombstoned(document: unknown, id: string): boolean {
  return Object.hasOwn(recordOf(recordOf(document).tombstones), id);
}

export function isPurged(document: unknown, id: string): boolean {
  return Object.hasOwn(recordOf(recordOf(document).purgadas), id);
}

/** The cards of the purge register. */
export function purgedIds(document: unknown): string[] {
  return Object.keys(recordOf(recordOf(document).purgadas));
}

function isBoard(board: unknown): boolean {
  if (!isRecord(board) || typeof board.id !== 'string' || !board.id) return false;
  return board.cards === undefined || (isRecord(board.cards) && Object.values(board.cards).every(isRecord));
}

export function validaTablero(value: unknown): value is StoredBoardDocument {
  if (!isRecord(value) || !Array.isArray(value.boards)) return false;
  return value.boards.every(isBoard) && (value.tombstones === undefined || isRecord(value.tombstones));
}

export function cuentaTarjetas(document: unknown): number {
  return cardIds(document).length;
}

/**
 * The ids of the live cards. Undefined without a `boards` list: no board was read, which is not the same as a board
 * without cards.
 */
export function tarjetasVivas(document: unknown): Set<string> | undefined {
  return Array.isArray(recordOf(document).boards) ? new Set(cardIds(document)) : undefined;
}

/**
 * Whether `ahora` records the deletion of all cards of `antes`. A card that was restored after its purge is not buried
 * by that old record.
 */
export function todasEnterradas(antes: unknown, ahora: unknown): boolean {
  return cardIds(antes).every((id) => isTombstoned(ahora, id) || (isPurged(ahora, id) && !isPurged(antes, id)));
}
