// The levels of memory pressure, and how many agents fit at each.
import type { Machine } from '../../../base/main/services.ts';
import { GiB } from '../../../base/sizes.ts';

export const NORMAL = 1;
export const WARNING = 2;
export const CRITICAL = 4;

export type PressureLevel = typeof NORMAL | typeof WARNING | typeof CRITICAL;

export interface MemoryReading {
  level: PressureLevel;
  /** The share of the swap that is in use. */
  swap: number;
}

/** The part's share of the whole, from 0 to 1; 0 of nothing. */
export function shareOf(part: number, whole: number): number {
  return whole > 0 ? Math.min(1, Math.max(0, part / whole)) : 0;
}

export const isSwapFull = (swap: number): boolean => swap >= 0.9;

/**
 * The level with the swap in view. That never makes it critical: a machine that lives with a nearly full swap would
 * stop working altogether.
 */
export function withSwap(level: PressureLevel, swap: number): PressureLevel {
  return level === NORMAL && isSwapFull(swap) ? WARNING : level;
}

/** How many agent CLIs the machine bears: each takes about 400 MB and a whole core. */
export function cliMaxOf({ cores, totalMemory }: Pick<Machine, 'cores' | 'totalMemory'>): number {
  return Math.max(3, Math.min(5, Math.floor(cores / 3), Math.floor(totalMemory / GiB / 6)));
}
