// Turns the limits that Codex reports into the two windows that the user sees. What is not known stays null.
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { type Fields, numberOf, recordOf } from '../../../base/json.ts';
import type { UsageWindows } from '../../records.ts';

/** The usual length of each window in minutes, like `window_minutes`. */
const USUAL_LENGTH = { session: 300, weekly: 10_080 };
const LONGEST_SESSION = 600;
const SHORTEST_WEEK = 1440;

/** A reset that is further away is not a session's. */
const SESSION_HORIZON = 12 * HOUR;

interface LimitCell {
  used_percent: number;
  /** Seconds since the epoch; 0 when unknown. */
  resets_at: number;
  /** 0 when unknown. */
  window_minutes: number;
}

export type LimitCells = Record<'session' | 'weekly', LimitCell | null>;

export function cellOf(limit: unknown): LimitCell | null {
  const { used_percent, resets_at, window_minutes } = recordOf(limit);
  if (typeof used_percent !== 'number' || !Number.isFinite(used_percent)) return null;
  return { used_percent, resets_at: numberOf(resets_at), window_minutes: numberOf(window_minutes) };
}

/** A limit is known by its length first: on some plans the primary one is the week. */
export function classify({ primary, secondary }: Fields): LimitCells {
  const cells: LimitCells = { session: null, weekly: null };
  function place(cell: LimitCell | null, byPosition: keyof LimitCells): void {
    const minutes = cell?.window_minutes ?? 0;
    if (minutes >= SHORTEST_WEEK) cells.weekly ??= cell;
    else if (minutes >= 1 && minutes <= LONGEST_SESSION) cells.session ??= cell;
    else cells[byPosition] ??= cell;
  }
  place(cellOf(primary), 'session');
  place(cellOf(secondary), 'weekly');
  return cells;
}

/** The time as ISO text; null for none, and for one beyond the calendar. */
const isoOf = (time: number): string | null => (time ? new Date(time).toJSON() : null);

/** A window's percent and next reset. How much of a window that has started again is used, nobody knows. */
function rolledForward(cell: LimitCell | null, usualLength: number, now: number) {
  if (!cell) return { percent: null, reset: 0 };
  const reset = cell.resets_at * 1000;
  if (!reset || reset > now) return { percent: Math.round(cell.used_percent), reset };
  const length = (cell.window_minutes > 0 ? cell.window_minutes : usualLength) * MINUTE;
  return { percent: null, reset: reset + Math.ceil((now - reset + 1) / length) * length };
}

export function windowsOf(cells: LimitCells, now: number): UsageWindows {
  const session = rolledForward(cells.session, USUAL_LENGTH.session, now);
  const weekly = rolledForward(cells.weekly, USUAL_LENGTH.weekly, now);
  const isCredible = session.reset - now <= SESSION_HORIZON;
  return {
    session: isCredible ? session.percent : null,
    sessionReset: isCredible ? isoOf(session.reset) : null,
    weekly: weekly.percent,
    weeklyReset: isoOf(weekly.reset),
  };
}

/** The window that a limit lifting at `until` has used up. Without a time it is the session: the week needs proof. */
export function exhaustedWindow(until: number, now: number): Partial<UsageWindows> {
  return until - now <= SESSION_HORIZON
    ? { session: 100, sessionReset: isoOf(until) }
    : { weekly: 100, weeklyReset: isoOf(until) };
}
