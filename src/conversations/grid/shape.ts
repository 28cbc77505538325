// How many rows the panels take, and where each of them stands.

const MIN_CELL_W = 340;
const MIN_CELL_H = 240;
const MOST_IN_A_SINGLE_ROW = 3;

export interface Area {
  width: number;
  height: number;
}

export interface GridPlace {
  r: number;
  c: number;
  /** The number of panels in that row. */
  count: number;
}

export const sumOf = (numbers: readonly number[]) => numbers.reduce((sum, number) => sum + number, 0);

/**
 * Rates a cell, lower for a better one: the squarest of the cells that can be worked in, else the one that comes
 * closest to that.
 */
function scoreOf(width: number, height: number): number {
  const room = Math.min(width / MIN_CELL_W, height / MIN_CELL_H);
  return room >= 1 ? Math.abs(Math.log(width / height)) : 1_000_000 - 1000 * room;
}

export function chooseRows(n: number, { width, height }: Area): number {
  if (n <= MOST_IN_A_SINGLE_ROW) return 1;
  const scores = Array.from({ length: n }, (_, index) =>
    scoreOf(width / Math.ceil(n / (index + 1)), height / (index + 1)),
  );
  return scores.indexOf(Math.min(...scores)) + 1;
}

export function distributeRows(n: number, rows: number): number[] {
  return Array.from({ length: rows }, (_, row) => Math.floor(n / rows) + (row < n % rows ? 1 : 0));
}

export function sameShape(one: unknown, other: unknown): boolean {
  if (!Array.isArray(one) || !Array.isArray(other)) return false;
  return one.length === other.length && one.every((entry, index) => entry === other[index]);
}

/** The place of the panel with this index. One beyond the rows counts as the first place. */
export function placeOf(index: number, counts: readonly number[]): GridPlace {
  let c = index;
  for (const [r, count] of counts.entries()) {
    if (c < count) return { r, c, count };
    c -= count;
  }
  return { r: 0, c: 0, count: counts[0] ?? 0 };
}

/** The index of the place above (-1) or below (1), at about the same width; none beyond the outer rows. */
export function indexInNextRow(
  { r, c, count }: GridPlace,
  counts: readonly number[],
  step: number,
): number | undefined {
  const there = counts[r + step];
  return there && sumOf(counts.slice(0, r + step)) + Math.floor(((c + 0.5) / count) * there);
}
