// Moving a panel to another place. The main panel of the half view only changes sides.
import { indexInNextRow } from '../../grid/shape.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState, gridState } from '../panels/state.ts';
import { followDrag } from './drag.ts';
import { halfPanel, isHalfPanel, stackedPanels } from './half-state.ts';
import type { Arrow } from './keys.ts';
import { applyGrid, setHalfSide } from './layout.ts';
import { panelRC } from './rows.ts';

const DRAG_THRESHOLD = 6;

/** Moves a panel to the place of another. As the pointer passes over them, the panels in between make room. */
function takePlaceOf(panel: ChatPanel, other: ChatPanel | undefined): void {
  const { panels } = chatState;
  const from = panels.indexOf(panel);
  const to = other ? panels.indexOf(other) : -1;
  if (from < 0 || to < 0 || from === to) return;
  panels.splice(from, 1);
  panels.splice(to, 0, panel);
  applyGrid();
}

function swap(panel: ChatPanel, other: ChatPanel | undefined): void {
  const { panels } = chatState;
  if (!other) return;
  const [from, to] = [panels.indexOf(panel), panels.indexOf(other)];
  panels[from] = other;
  panels[to] = panel;
  applyGrid();
}

export function startPanelReorder(panel: ChatPanel, press: MouseEvent): void {
  press.preventDefault();
  if (isHalfPanel(panel)) return;
  // Measured once: panels that glide to their new sizes would pass under the pointer and be swapped back.
  const places = stackedPanels().map(({ el }) => el.getBoundingClientRect());
  let moved = false;
  const mark = (on: boolean) => {
    panel.el.classList.toggle('reordering', on);
    document.body.classList.toggle('reordering-active', on);
  };
  followDrag(press, {
    move(dx, dy, { clientX: x, clientY: y }) {
      moved ||= Math.abs(dx) + Math.abs(dy) >= DRAG_THRESHOLD;
      if (!moved) return;
      mark(true);
      const index = places.findIndex(
        ({ left, right, top, bottom }) => x >= left && x < right && y >= top && y < bottom,
      );
      takePlaceOf(panel, stackedPanels()[index]);
    },
    end() {
      mark(false);
      if (moved) outside.workspaces.persistWs();
    },
  });
}

function neighbourOf(panel: ChatPanel, { x, y }: Arrow): ChatPanel | undefined {
  const movable = stackedPanels();
  const place = panelRC(panel);
  if (halfPanel() || x !== 0 || !place) return movable[movable.indexOf(panel) + x + y];
  return movable[indexInNextRow(place, gridState.rowCounts, y) ?? -1];
}

/** Moves a panel in the arrow's direction. In the half view, left and right send the panel's own half to that side. */
export function movePanelByKey(panel: ChatPanel, arrow: Arrow): void {
  const isMain = isHalfPanel(panel);
  if (halfPanel() && arrow.x !== 0) {
    setHalfSide(arrow.x < 0 === isMain ? 'left' : 'right');
  } else if (!isMain) {
    swap(panel, neighbourOf(panel, arrow));
    outside.workspaces.persistWs();
  }
}
