// Moving the boundaries between panels: by a divider, by a corner, by the arrow keys.
import { MIN_STACK_WEIGHT, withinShare } from '../../grid/half.ts';
import { moveBoundary, shiftedPair } from '../../grid/weights.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { gridState } from '../panels/state.ts';
import { followDrag } from './drag.ts';
import { applyHalfSizes } from './half-frame.ts';
import { halfPanel, halfState, saveHalfState, setStackWeight, stackedPanels, stackWeightOf } from './half-state.ts';
import { arrowOf } from './keys.ts';
import { keepSizes } from './layout.ts';
import { panelsHost } from './mount.ts';
import { applySizes, panelRC } from './rows.ts';

/**
 * The first letter picks the row boundary and the second the column boundary; startCornerResize
 * reads them with startsWith and endsWith.
 */
export const CORNERS = ['tl', 'tr', 'bl', 'br'] as const;

const KEY_STEP = 24;

/** Puts a boundary at an offset, in px, from where it stood when it was taken hold of. */
type Boundary = (dx: number, dy: number) => void;

/**
 * Boundary `index` lies before the part with that index. 0 and the length are the outer edges, so
 * they give undefined, as does the NaN of a missing data attribute.
 */
function gridBoundary(weights: number[] | undefined, index: number, axis: 'x' | 'y'): Boundary | undefined {
  if (!weights || !(index > 0 && index < weights.length)) return undefined;
  // Offsets count from the start of the drag, so each move is worked out from this copy. Moves of
  // 10 px and then 20 px end at 20, not at 30.
  const start = [...weights];
  const { clientWidth, clientHeight } = panelsHost();
  return (dx, dy) => {
    // Writes into the live array, which applySizes reads from gridState. The offset becomes a part
    // of the host's size: 100 px in a host 1000 px wide is 0.1.
    Object.assign(weights, moveBoundary(start, index, axis === 'x' ? dx / clientWidth : dy / clientHeight));
    applySizes();
  };
}

const rowBoundary = (r: number) => gridBoundary(gridState.rowFr, r, 'y');

const columnBoundary = (r: number, c: number) => gridBoundary(gridState.colFrByRow[r], c, 'x');

function shareBoundary(): Boundary {
  const start = halfState.halfMainPct;
  // A drag to the right widens a main panel on the left and narrows one on the right. At 1000 px,
  // 50 px make 5 points more or 5 less. Math.max avoids a division by zero.
  const percentPerPx = (halfState.halfSide === 'left' ? 100 : -100) / Math.max(1, panelsHost().clientWidth);
  return (dx) => {
    halfState.halfMainPct = withinShare(start + dx * percentPerPx);
    applyHalfSizes();
  };
}

function stackBoundary(index: number, stack: HTMLElement | null): Boundary | undefined {
  const stacked = stackedPanels();
  // Boundary 1 parts the first two stacked panels, boundary 2 the second and third.
  const [upper, lower] = stacked.slice(index - 1);
  if (!upper || !lower) return undefined;
  const start = stacked.map(stackWeightOf);
  const height = stack?.clientHeight || 1;
  return (_dx, dy) => {
    const [above, below] = shiftedPair(start, index, dy / height);
    // A move that would make either panel too small is dropped whole, so both keep the weights of
    // the last move that fitted.
    if (Math.min(above, below) < MIN_STACK_WEIGHT) return;
    setStackWeight(upper, above);
    setStackWeight(lower, below);
    applyHalfSizes();
  };
}

function boundaryOf({ classList, dataset, parentElement }: HTMLElement): Boundary | undefined {
  if (classList.contains('rz-row')) return rowBoundary(Number(dataset.row));
  if (classList.contains('rz-col')) return columnBoundary(Number(dataset.row), Number(dataset.col));
  if (classList.contains('hv-split')) return shareBoundary();
  if (classList.contains('hv-hsplit')) return stackBoundary(Number(dataset.i) || 1, parentElement);
  return undefined;
}

function save(): void {
  if (halfPanel()) saveHalfState();
  else keepSizes();
}

function dragBoundaries(press: MouseEvent, cursor: string, candidates: (Boundary | undefined)[]): void {
  const boundaries = candidates.filter((boundary) => boundary !== undefined);
  // A corner at the grid's edge may bring one boundary or none. One is enough for a drag.
  if (press.button !== 0 || boundaries.length === 0) return;
  const { classList, style } = document.body;
  // Once this divider has left the document, the boundaries belong to an earlier layout and
  // further moves do nothing.
  const dividerAtStart = panelsHost().querySelector('[role=separator]');
  classList.add('resizing');
  style.cursor = cursor;
  followDrag(press, {
    move(dx, dy) {
      // The panels may be laid out anew under the pointer, when an agent opens or closes one.
      if (dividerAtStart?.isConnected) for (const boundary of boundaries) boundary(dx, dy);
    },
    end() {
      classList.remove('resizing');
      style.cursor = '';
      save();
    },
  });
}

export function startCornerResize(panel: ChatPanel, press: MouseEvent, corner: (typeof CORNERS)[number]): void {
  if (press.button !== 0) return;
  press.preventDefault();
  press.stopPropagation();
  const place = panelRC(panel);
  if (!place) return;
  const { r, c } = place;
  // For the panel at row 0, column 0, `br` takes column boundary 1 and row boundary 1. `tl` takes
  // 0 and 0, which are outer edges, so no drag starts.
  dragBoundaries(press, corner === 'tl' || corner === 'br' ? 'nwse-resize' : 'nesw-resize', [
    columnBoundary(r, corner.endsWith('r') ? c + 1 : c),
    rowBoundary(corner.startsWith('b') ? r + 1 : r),
  ]);
}

export function followDividers(): void {
  const host = panelsHost();
  // Listening on the host also covers dividers that are built later. A press on anything else
  // yields no boundary and is ignored.
  host.addEventListener('mousedown', (event) => {
    const target = event.target as HTMLElement;
    dragBoundaries(event, target.ariaOrientation === 'vertical' ? 'col-resize' : 'row-resize', [boundaryOf(target)]);
  });
  host.addEventListener('keydown', (event) => {
    const arrow = arrowOf(event);
    const boundary = arrow && boundaryOf(event.target as HTMLElement);
    // Returning before preventDefault leaves the arrow keys working in text fields inside the
    // host.
    if (!boundary) return;
    event.preventDefault();
    boundary(arrow.x * KEY_STEP, arrow.y * KEY_STEP);
    save();
  });
}
