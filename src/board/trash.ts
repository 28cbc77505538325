// When the cards in the trash expire. A tombstone maps a card's id to the time of its deletion.
import { DAY } from '../base/durations.ts';
import { recordOf } from '../base/json.ts';
import { cardIds } from './document.ts';
import { TRASH_TTL_MS } from './limits.ts';

/** How far ahead a tombstone's date is still believed: the clock may have been set back since. */
const SKEW_MS = 7 * DAY;

/** Card id to the tombstone's value, whatever that is. */
export function tombstonesOf(board: unknown): Map<string, unknown> {
  return new Map(Object.entries(recordOf(recordOf(board).tombstones)));
}

/**
 * How long a deleted card stays in the trash. A date that is no number, or absurdly far ahead, must not keep it for
 * ever: it has expired.
 */
function timeLeft(deletedAt: unknown, now: number): number {
  if (typeof deletedAt !== 'number' || !Number.isFinite(deletedAt) || deletedAt > now + SKEW_MS) return 0;
  return Math.max(0, deletedAt + TRASH_TTL_MS - now);
}

function leastTimeLeft(board: unknown, now: number, counts: (left: number) => boolean): number | undefined {
  let least: number | undefined;
  for (const deletedAt of tombstonesOf(board).values()) {
    const left = timeLeft(deletedAt, now);
    if (counts(left) && (least === undefined || left < least)) least = left;
  }
  return least;
}

/** The ids of the expired tombstones, sorted. */
export function lapidasVencidas(board: unknown, now: number): string[] {
  return [...tombstonesOf(board)]
    .filter(([, deletedAt]) => timeLeft(deletedAt, now) === 0)
    .map(([id]) => id)
    .sort();
}

/** Milliseconds to the nearest expiry: 0 when a tombstone has expired, nothing without tombstones. */
export function proximoVencimiento(board: unknown, now: number): number | undefined {
  return leastTimeLeft(board, now, () => true);
}

/** Milliseconds to the first expiry that is still ahead. */
export function proximoVencimientoFuturo(board: unknown, now: number): number | undefined {
  return leastTimeLeft(board, now, (left) => left > 0);
}

/** The cards that keep their snapshots: those on a board and those whose time in the trash has not run out. */
export function keptCards(board: unknown, now: number): Set<string> {
  const kept = new Set(cardIds(board));
  for (const [id, deletedAt] of tombstonesOf(board)) if (timeLeft(deletedAt, now) > 0) kept.add(id);
  return kept;
}
