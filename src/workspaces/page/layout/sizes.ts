import { recordOf } from '../../../base/json.ts';
import { sameShape } from '../../../conversations/grid/shape.ts';
import { savedWeights } from '../../../conversations/grid/weights.ts';
import { applyGrid, gridState } from '../../../conversations/page/index.ts';
import type { GridSizes, Workspace } from '../../records.ts';
import { activeWs } from '../state.ts';

const shapeKey = () => gridState.rowCounts.join('x');

export function saveSizes(workspace: Workspace): void {
  const { rowCounts: counts, rowFr, colFrByRow } = structuredClone(gridState);
  const sizes: GridSizes = { counts, rowFr, colFrByRow };
  workspace.grid = sizes;
  workspace.grids = { ...(recordOf(workspace.grids) as Workspace['grids']), [shapeKey()]: sizes };
}

/** Sizes that were saved for another shape leave the grid as it is. */
export function applyWsGrid(): void {
  const workspace = activeWs();
  const saved = workspace?.grids?.[shapeKey()] ?? workspace?.grid;
  if (!sameShape(saved?.counts, gridState.rowCounts)) return;
  Object.assign(gridState, savedWeights(workspace, gridState.rowCounts));
  applyGrid();
}
