// The sizes of rows and panels, as flex weights.
import { recordOf } from '../../base/json.ts';
import type { GridSizes, Workspace } from '../../workspaces/records.ts';
import { sumOf } from './shape.ts';

const RZMIN = 0.18;

export type Weights = Pick<GridSizes, 'rowFr' | 'colFrByRow'>;

const ones = (length: number) => Array.from({ length }, () => 1);

export const equalWeights = (counts: number[]): Weights => ({
  rowFr: ones(counts.length),
  colFrByRow: counts.map(ones),
});

function areWeights(list: unknown, length: number | undefined): list is number[] {
  return Array.isArray(list) && list.length === length && list.every((weight) => Number.isFinite(weight) && weight > 0);
}

/** The name under which a workspace keeps the sizes of this shape. */
export const shapeKey = (counts: readonly number[]) => counts.join('x');

type Sized = Pick<Workspace, 'grid' | 'grids'> | null;

/** What the workspace saved for this shape, else its last sizes, which may be for another one. */
export const savedSizes = (workspace: Sized, counts: readonly number[]) =>
  workspace?.grids?.[shapeKey(counts)] ?? workspace?.grid;

/** A copy of the weights that the workspace saved for this shape. Nothing of a layout that does not fit as a whole. */
export function savedWeights(workspace: Sized, counts: number[]): Weights | undefined {
  const { rowFr, colFrByRow } = recordOf(savedSizes(workspace, counts));
  const fits =
    areWeights(rowFr, counts.length) &&
    Array.isArray(colFrByRow) &&
    colFrByRow.length === counts.length &&
    colFrByRow.every((row, r) => areWeights(row, counts[r]));
  return fits ? { rowFr: [...rowFr], colFrByRow: colFrByRow.map((row) => [...row]) } : undefined;
}

/** The two weights around the boundary before `index`, once that has moved by `part` of the whole length. */
export function shiftedPair(weights: readonly number[], index: number, part: number): [number, number] {
  const shift = part * sumOf(weights);
  return [(weights[index - 1] ?? 1) + shift, (weights[index] ?? 1) - shift];
}

/**
 * Moves the boundary before `index` by `part` of the whole length. It stops where a neighbour would get too small; no
 * other weight changes.
 */
export function moveBoundary(weights: readonly number[], index: number, part: number): number[] {
  const [before, after] = shiftedPair(weights, index, part);
  const pair = before + after;
  if (pair < 2 * RZMIN) return [...weights];
  const kept = Math.min(Math.max(before, RZMIN), pair - RZMIN);
  return weights.toSpliced(index - 1, 2, kept, pair - kept);
}

/** Where the boundary before `index` stands, in percent of the whole length. */
export const boundaryPercent = (weights: readonly number[], index: number) =>
  (100 * sumOf(weights.slice(0, index))) / sumOf(weights);
