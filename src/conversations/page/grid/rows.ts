// The panels as a grid of rows.
import { create } from '../../../ui/page/index.ts';
import { chooseRows, distributeRows, type GridPlace, placeOf, sameShape, sumOf } from '../../grid/shape.ts';
import { boundaryPercent, equalWeights, savedWeights } from '../../grid/weights.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState, gridState } from '../panels/state.ts';
import { activeWs } from '../panels/workspaces.ts';
import { divider, mount, movePanelInto, panelsHost, showPercent } from './mount.ts';

const placesNeeded = () => chatState.panels.length || 1;

/** Whether the half view was shown last. It neglects the grid's sizes, so these are read again after it. */
const comesFromHalfView = () => panelsHost().classList.contains('half-view');

/**
 * Chooses the rows for the panels in view. A shape that stays keeps its live sizes; another one gets those that the
 * workspace saved for it.
 */
export function _formaVisible(): void {
  const { clientWidth, clientHeight } = panelsHost();
  const n = placesNeeded();
  const rows = chooseRows(n, { width: clientWidth || innerWidth, height: clientHeight || innerHeight });
  const rowCounts = distributeRows(n, rows);
  if (sameShape(rowCounts, gridState.rowCounts) && !comesFromHalfView()) return;
  Object.assign(gridState, { rowCounts }, savedWeights(activeWs(), rowCounts) ?? equalWeights(rowCounts));
}

export function panelRC(panel: ChatPanel): GridPlace | null {
  const index = chatState.panels.indexOf(panel);
  return index < 0 ? null : placeOf(index, gridState.rowCounts);
}

function weigh(parts: Iterable<HTMLElement>, weights: number[]): void {
  for (const [index, part] of [...parts].entries()) {
    part.style.flex = String(weights[index] ?? 1);
    if (index > 0) showPercent(part.previousElementSibling, boundaryPercent(weights, index));
  }
}

export function applySizes(): void {
  const rows = [...panelsHost().querySelectorAll<HTMLElement>(':scope > .prow')];
  weigh(rows, gridState.rowFr);
  for (const [r, row] of rows.entries()) weigh(row.querySelectorAll(':scope > .panel'), gridState.colFrByRow[r] ?? []);
}

function buildRows(host: HTMLElement): void {
  host.classList.remove('half-view', 'half-left', 'half-right');
  host.style.removeProperty('--hv-main');
  const waiting = [...chatState.panels];
  for (const [r, count] of gridState.rowCounts.entries()) {
    if (r > 0) host.append(divider('rz rz-row', 'rows', { row: r }));
    const row = host.appendChild(create('div', { className: 'prow' }));
    for (const [c, panel] of waiting.splice(0, count).entries()) {
      if (c > 0) row.append(divider('rz rz-col', 'columns', { row: r, col: c }));
      panel.el.classList.remove('is-half');
      movePanelInto(row, panel);
    }
  }
}

export function mountRows(): void {
  // A shape with other places than there are panels would leave a chat out of sight.
  if (sumOf(gridState.rowCounts) !== placesNeeded() || comesFromHalfView()) _formaVisible();
  mount(gridState.rowCounts.join('x'), buildRows, applySizes);
}
