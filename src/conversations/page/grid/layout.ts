// The entries by which the page lays its panels out.
import { showToast } from '../../../ui/page/index.ts';
import { EVEN_SHARE } from '../../grid/half.ts';
import { equalWeights } from '../../grid/weights.ts';
import { dockModelPill } from '../model/pill.ts';
import { chatIdOf } from '../panels/live-panels.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState, gridState } from '../panels/state.ts';
import { mountHalves } from './half-frame.ts';
import { forgetStackWeights, halfPanel, halfState, saveHalfState, setHalfConv } from './half-state.ts';
import { _formaVisible, mountRows } from './rows.ts';
import { scrollAllToBottom, scrollStuckToBottom } from './scrolling.ts';

/** Shows the panels with the sizes that the state holds. */
export function applyGrid(): void {
  const main = halfPanel();
  if (main) mountHalves(main);
  else mountRows();
  // A panel that was mounted out of sight had no width for its pill.
  for (const panel of chatState.panels) dockModelPill(panel);
  scrollStuckToBottom();
}

/** Lays the panels out anew, after they or their room have changed. */
export function relayout(): void {
  if (!halfPanel()) _formaVisible();
  applyGrid();
}

export function keepSizes(): void {
  outside.workspaces.persistWs();
  scrollAllToBottom();
}

export function resetSizes(): void {
  if (halfPanel()) evenOutHalves();
  else Object.assign(gridState, equalWeights(gridState.rowCounts));
  relayout();
  keepSizes();
}

function evenOutHalves(): void {
  halfState.halfMainPct = EVEN_SHARE;
  forgetStackWeights();
  saveHalfState();
}

/** Lays out the half view, and ends one whose agent is gone. */
export function applyHalfView(): void {
  if (halfState.halfConvId && !halfPanel()) setHalfConv(null);
  relayout();
}

export function setHalfView(panel: ChatPanel, on: boolean): void {
  const convId = on ? chatIdOf(panel) : null;
  if (on && !convId) {
    showToast('Este agente aún no tiene chat guardado');
    return;
  }
  setHalfConv(convId);
  if (!on) evenOutHalves();
  applyHalfView();
}

export function setHalfSide(side: 'left' | 'right'): void {
  halfState.halfSide = side;
  saveHalfState();
  applyHalfView();
}
