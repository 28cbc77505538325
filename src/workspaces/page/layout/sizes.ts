import { sameShape } from '../../../conversations/grid/shape.ts';
import { savedWeights } from '../../../conversations/grid/weights.ts';
import { applyGrid, gridState } from '../../../conversations/page/index.ts';
import { activeWs } from '../state.ts';
import { shapeKey } from './save.ts';

/**
 * Gives the panels in view the sizes that were saved for their shape. Sizes for another shape leave the grid as it is.
 */
export function applyWsGrid(): void {
  const workspace = activeWs();
  const saved = workspace?.grids?.[shapeKey()] ?? workspace?.grid;
  if (!sameShape(saved?.counts, gridState.rowCounts)) return;
  Object.assign(gridState, savedWeights(workspace, gridState.rowCounts));
  applyGrid();
}
