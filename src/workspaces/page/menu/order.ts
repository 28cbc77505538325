// The order of the drop-down, and the two ways to change it: dragging a chip, and Alt+Shift with an arrow.
import { readStored, writeStored } from '../../../base/storage.ts';
import { $, isShown } from '../../../ui/page/index.ts';
import type { Workspace } from '../../records.ts';
import { persistWs } from '../layout/index.ts';
import { outside } from '../outside.ts';
import { workspaceState } from '../state.ts';
import { arrangeChips, chipAt, chips, idOf, renderWsChips } from './chips.ts';

const USER_ORDER = 'wsUserOrder';

let dragged: HTMLElement | null = null;

export const isDragging = () => dragged !== null;

/** Only the display: the list keeps its order, on which the number shortcuts count. */
export function wsMenuOrder(): Workspace[] {
  const list = workspaceState.WORKSPACES;
  if (readStored(outside.storage, USER_ORDER) === '1') return [...list];
  return [...list.filter(({ shared }) => shared), ...list.filter(({ shared }) => !shared)];
}

/** A workspace that arrived during a drag has no chip yet, and goes last. */
function adoptShownOrder(): void {
  const places = new Map(chips().map((chip, at) => [idOf(chip), at]));
  const placeOf = ({ id }: Workspace) => places.get(id) ?? places.size;
  workspaceState.WORKSPACES.sort((one, other) => placeOf(one) - placeOf(other));
  writeStored(outside.storage, USER_ORDER, '1');
  persistWs();
}

function startDrag({ target, dataTransfer }: DragEvent): void {
  const chip = chipAt(target);
  if (!chip) return;
  dragged = chip;
  if (dataTransfer) dataTransfer.effectAllowed = 'move';
  // The picture under the pointer is taken first, and must not be the faded one.
  requestAnimationFrame(() => chip.classList.toggle('dragging', dragged === chip));
}

function followPointer(event: DragEvent): void {
  if (!dragged) return;
  event.preventDefault();
  const order = chips().filter((chip) => chip !== dragged);
  const next = order.findIndex((chip) => {
    const { top, height } = chip.getBoundingClientRect();
    return isShown(chip) && top + height / 2 > event.clientY;
  });
  arrangeChips(order.toSpliced(next < 0 ? order.length : next, 0, dragged));
}

function endDrag(outcome: 'dropped' | 'cancelled'): void {
  if (!dragged) return;
  dragged.classList.remove('dragging');
  dragged = null;
  if (outcome === 'dropped') adoptShownOrder();
  renderWsChips();
}

function moveByKey(event: KeyboardEvent): void {
  const { key, altKey, shiftKey, ctrlKey, metaKey, target } = event;
  const chip = chipAt(target);
  if (!chip || !altKey || !shiftKey || ctrlKey || metaKey || (key !== 'ArrowUp' && key !== 'ArrowDown')) return;
  event.preventDefault();
  event.stopPropagation();
  const all = chips();
  const visible = all.filter(isShown);
  const neighbour = visible[visible.indexOf(chip) + (key === 'ArrowUp' ? -1 : 1)];
  if (!neighbour) return;
  arrangeChips(all.filter((other) => other !== chip).toSpliced(all.indexOf(neighbour), 0, chip));
  adoptShownOrder();
  chip.scrollIntoView({ block: 'nearest' });
}

export function followReordering(): void {
  const list = $('wsList');
  list.addEventListener('dragstart', startDrag);
  list.addEventListener('dragend', () => endDrag('dropped'));
  // While it descends, so that it need not bubble.
  list.addEventListener('zuv:web-drag-cancel', () => endDrag('cancelled'), true);
  list.addEventListener('keydown', moveByKey);
  $('wsMenu').addEventListener('dragover', followPointer);
  $('wsMenu').addEventListener('drop', (event) => dragged && event.preventDefault());
}
