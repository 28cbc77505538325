/*
 * Connects the grid to the page and to the application's events. startGrid hands the key and
 * pointer handlers to the panels and sets the listeners; after that, a window resize fits the grid
 * anew and a request for a panel creates one. Sizes saved by the active workspace reach the shared
 * gridState only when their row counts match.
 */
import { isShown } from '../../../ui/page/index.ts';
import { sameShape } from '../../grid/shape.ts';
import { savedSizes, savedWeights } from '../../grid/weights.ts';
import { outside } from '../panels/outside.ts';
import { drawEndBy } from '../panels/scroll-place.ts';
import { chatState, gridState } from '../panels/state.ts';
import { chatView } from '../panels/views.ts';
import { activeWs, workspaceState } from '../panels/workspaces.ts';
import { backToEnd } from '../record/window.ts';
import { createPanel, followPanels } from './create-panel.ts';
import { applyGrid, relayout, resetSizes } from './layout.ts';
import { followComposerKeys, followKeys } from './panel-keys.ts';
import { flipHalvesOnClick, followPointer } from './panel-pointer.ts';
import { followDividers } from './resizing.ts';
import { scrollAllToBottom } from './scrolling.ts';

export function requestNewPanel(): void {
  const { activeWsId } = workspaceState;
  if (!isShown(chatView())) return;
  if (activeWsId) {
    outside.workspaces.muestraEnPanel(activeWsId);
    outside.workspaces.openWorkspace(activeWsId);
  }
  createPanel();
}

/**
 * Gives the panels in view the sizes that were saved for their shape. Sizes for another shape leave the grid as it is.
 */
function applyWsGrid(): void {
  const workspace = activeWs();
  const { rowCounts } = gridState;
  // Weights belong to places: those saved for rows of 2 and 1 panels would not fit a single row of
  // 3.
  if (!sameShape(savedSizes(workspace, rowCounts)?.counts, rowCounts)) return;
  Object.assign(gridState, savedWeights(workspace, rowCounts));
  applyGrid();
}

function fitWindow(): void {
  if (chatState.panels.length === 0) return;
  // The order matters: relayout comes first because the saved sizes are compared with the current
  // row counts, and scrolling comes last because new sizes move the ends of the chats.
  relayout();
  applyWsGrid();
  scrollAllToBottom();
}

export function startGrid(): void {
  followPanels({ composerKeys: followComposerKeys, keys: followKeys, pointer: followPointer });
  drawEndBy(backToEnd);
  followDividers();
  // Capturing lets this run before the handlers of the clicked element, even if those stop the
  // event.
  document.addEventListener('click', flipHalvesOnClick, true);
  window.addEventListener('resize', fitWindow);
  outside.api.onNewPanel(() => outside.updates.holdsInput() || requestNewPanel());
  outside.api.onResetSizes(() => {
    if (chatState.panels.length > 0) resetSizes();
  });
}
