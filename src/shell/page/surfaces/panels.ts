/*
 * Shows an open menu as a stack of panels on a shield element and turns pointer positions and keys
 * into a highlighted row, an open submenu or a chosen item. The stack runs from the outermost
 * panel to the innermost, and each panel after the first belongs to the active row of the one
 * before it. A change of row goes through `activate`, which first drops the deeper panels, so
 * highlight and submenus stay in step. Pointer handling leaves the focus alone, while the keys
 * also move it to the selected row.
 */
import type { EntryView, ItemView } from '../../surface-messages.ts';
import { contains, element, neighbour, type Point } from './elements.ts';
import type { LentFocus } from './focus.ts';
import type { Layer } from './layer.ts';

const MARGIN = 4;
/** Border and padding of a panel: a submenu's first row lines up with the row that opened it. */
const INSET = 6;
/** How long the pointer may cross other rows on its way into an open submenu. */
const LINGER = 180;

interface Row {
  element: HTMLElement;
  item: ItemView;
}

interface Panel {
  element: HTMLElement;
  /**
   * Enabled items only. Separators and disabled rows are drawn but not listed here, so neither the
   * pointer nor the keys can reach them.
   */
  rows: Row[];
  active?: Row;
}

/** A panel begins at `x` and `y`; where it does not fit, it ends at `xBack` or `yBack`. Without `yBack` it scrolls. */
export interface Anchor extends Point {
  xBack: number;
  yBack?: number;
}

/** An open menu with its open submenus. */
export interface Panels {
  isOpen(): boolean;
  open(entries: EntryView[], anchor: Anchor): void;
  close(): void;
  contains(point: Point): boolean;
  hover(point: Point): void;
  release(point: Point): void;
  /** Does what the key means in a menu. False when it means nothing here. */
  press(key: string): boolean;
}

function drawPanel(entries: EntryView[]): Panel {
  const panel: Panel = { element: element('div', 'panel'), rows: [] };
  panel.element.role = 'menu';
  for (const item of entries) {
    if (item === 'separator') {
      panel.element.append(element('hr', ''));
      continue;
    }
    const tail = item.submenu ? element('span', 'chevron') : element('span', 'hint', item.hint ?? '');
    const row = element('div', 'row', element('span', 'label', item.label), tail);
    row.role = 'menuitem';
    row.tabIndex = -1;
    if (item.submenu) row.ariaHasPopup = 'menu';
    row.ariaDisabled = String(!item.enabled);
    panel.element.append(row);
    if (item.enabled) panel.rows.push({ element: row, item });
  }
  return panel;
}

/**
 * With a size of 200 in a room of 800, a start of 700 would end past 796, so a `back` of 650 puts
 * the panel at 450. A result below the margin is raised to 4, also for a panel larger than the
 * room.
 */
function fit(start: number, back: number, size: number, room: number): number {
  const wished = start + size <= room - MARGIN ? start : back - size;
  return Math.max(MARGIN, Math.min(wished, room - MARGIN - size));
}

function place(panel: HTMLElement, { x, y, xBack, yBack }: Anchor): void {
  // The limit has to be set before the measuring below, because it can shorten the panel and so
  // change where it fits.
  panel.style.maxHeight = `${innerHeight - MARGIN - (yBack === undefined ? y : MARGIN)}px`;
  const { offsetWidth, offsetHeight } = panel;
  panel.style.left = `${fit(x, xBack, offsetWidth, innerWidth)}px`;
  panel.style.top = `${yBack === undefined ? y : fit(y, yBack, offsetHeight, innerHeight)}px`;
}

export function createPanels(layer: Layer, focus: LentFocus, choose: (item: ItemView) => void): Panels {
  const shield = element('div', 'shield');
  const stack: Panel[] = [];
  let lingering: { row: Row | undefined; timer: number } | undefined;

  function push(entries: EntryView[], anchor: Anchor): void {
    const panel = drawPanel(entries);
    stack.push(panel);
    shield.append(panel.element);
    place(panel.element, anchor);
  }

  function stopLingering(): void {
    clearTimeout(lingering?.timer);
    lingering = undefined;
  }

  function keep(count: number): void {
    stopLingering();
    // Removes the panels from index `count` on, so 0 closes them all.
    for (const panel of stack.splice(count)) panel.element.remove();
  }

  function activate(panel: Panel, row: Row | undefined): void {
    keep(stack.indexOf(panel) + 1);
    panel.active?.element.classList.remove('active');
    panel.active = row;
    row?.element.classList.add('active');
  }

  function expand(panel: Panel, row: Row | undefined): void {
    activate(panel, row);
    if (!row?.item.submenu) return;
    const { left, right } = panel.element.getBoundingClientRect();
    const { top, bottom } = row.element.getBoundingClientRect();
    // The panels overlap by 3 pixels on either side. A row at 100 puts the submenu's edge at 94,
    // so its first row is level with the opener.
    push(row.item.submenu, { x: right - 3, y: top - INSET, xBack: left + 3, yBack: bottom + INSET });
  }

  function find(point: Point): { panel?: Panel; row?: Row } {
    // Searches from the innermost panel, which wins where two overlap.
    const panel = stack.findLast((candidate) => contains(candidate.element, point));
    return { panel, row: panel?.rows.find((row) => contains(row.element, point)) };
  }

  function select(panel: Panel, row: Row | undefined): void {
    activate(panel, row);
    if (!row) return;
    row.element.scrollIntoView({ block: 'nearest' });
    focus.moveTo(row.element);
  }

  function press(key: string): boolean {
    const panel = stack.at(-1);
    if (!panel) return false;
    const { rows, active } = panel;
    const confirms = key === 'Enter' || key === ' ';
    if (key === 'ArrowDown' || key === 'ArrowUp') select(panel, neighbour(rows, active, key === 'ArrowUp' ? -1 : 1));
    else if (key === 'Home' || key === 'End') select(panel, rows.at(key === 'End' ? -1 : 0));
    else if ((key === 'ArrowRight' || confirms) && !active && stack.length > 1) select(panel, rows[0]);
    else if ((key === 'ArrowLeft' || key === 'Escape') && stack.length > 1) {
      // Selecting the outer panel's active row again drops the inner panel and returns the focus
      // to the row that opened it. With a single panel these keys give false and are left to the
      // caller.
      const outer = stack.at(-2) as Panel;
      select(outer, outer.active);
    } else if ((key === 'ArrowRight' || confirms) && active?.item.submenu) {
      expand(panel, active);
      // The new submenu is now the top of the stack, so this selects its first enabled row.
      press('Home');
    } else if (confirms && active) choose(active.item);
    else if (key.length === 1) {
      const named = rows.filter(({ item }) => item.label.toLowerCase().startsWith(key.toLowerCase()));
      select(panel, neighbour(named, active, 1) ?? active);
    } else return false;
    return true;
  }

  return {
    isOpen: () => stack.length > 0,
    open(entries, anchor) {
      keep(0);
      // The shield must be in the document before `push`, since a detached panel measures 0 by 0.
      layer.overlay.append(shield);
      push(entries, anchor);
    },
    close() {
      keep(0);
      shield.remove();
    },
    contains: (point) => find(point).panel !== undefined,
    // A point outside the panels counts as the innermost one without a row, which clears its
    // highlight. Another row of an outer panel must stay under the pointer for 180 ms before it
    // replaces the open submenu, and further moves on that row do not restart the timer.
    hover(point) {
      const last = stack.at(-1);
      const { panel = last, row } = find(point);
      if (!panel) return;
      if (panel === last) expand(panel, row);
      else if (row === panel.active) stopLingering();
      else if (!lingering || lingering.row !== row) {
        stopLingering();
        lingering = { row, timer: window.setTimeout(() => expand(panel, row), LINGER) };
      }
    },
    release(point) {
      const { panel, row } = find(point);
      if (!panel || !row) return;
      if (row.item.submenu) expand(panel, row);
      else choose(row.item);
    },
    press,
  };
}
