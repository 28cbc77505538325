// The rows of the drop-down, their order, by drag or Alt+Shift with an arrow, and the name of the workspace in view.
import { readStored, writeStored } from '../../../base/storage.ts';
import { activeWs, workspaceState } from '../../../conversations/page/index.ts';
import { $, create, editName, isShown, setText } from '../../../ui/page/index.ts';
import { listed } from '../../list.ts';
import type { Workspace } from '../../records.ts';
import { refreshWsLock } from '../folder/lock.ts';
import { persistWs } from '../layout/save.ts';
import { outside } from '../outside.ts';
import { filtraEspacios } from './filter.ts';

export const chips = () => [...$('wsList').querySelectorAll<HTMLElement>('.ws-chip')];

export const idOf = (chip: HTMLElement) => chip.dataset.id ?? '';

/** The row at this place, unless it is being renamed. */
export const chipAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('button.ws-chip') : null;

function sharedPill({ sharedWith }: Workspace): HTMLElement {
  const people = Array.isArray(sharedWith) ? sharedWith.filter((address) => typeof address === 'string') : [];
  const title = `Espacio de trabajo compartido con ${people.join(', ') || 'otra persona'}`;
  return create('span', { className: 'h-share', title }, '↔ compartido');
}

function newChip(id: string): HTMLElement {
  const chip = create('button', { type: 'button', className: 'kb-ctx-item ws-chip', draggable: true });
  chip.dataset.id = id;
  return chip;
}

function paint(chip: HTMLElement, workspace: Workspace): HTMLElement {
  const { id, name, shared, shareId } = workspace;
  const active = id === workspaceState.activeWsId;
  chip.ariaCurrent = String(active);
  chip.classList.toggle('active', active);
  chip.classList.toggle('ws-shared', Boolean(shared));
  if (!chipAt(chip)) return chip;
  const parts = [create('span', { className: 'ws-name', title: name }, name)];
  if (shareId) parts.push(sharedPill(workspace));
  const isSame =
    parts.length === chip.children.length && parts.every((part, at) => part.isEqualNode(chip.children.item(at)));
  if (!isSame) chip.replaceChildren(...parts);
  return chip;
}

/**
 * Puts the rows into this order. The focused one stays in the document: a row that leaves it, even for a moment, loses
 * the focus, what is typed in it and a click under way.
 */
function arrangeChips(wanted: HTMLElement[]): void {
  const shown = chips();
  if (shown.length === wanted.length && shown.every((chip, at) => chip === wanted[at])) return;
  const focused = shown.find((chip) => chip.contains(document.activeElement));
  const place = focused ? wanted.indexOf(focused) : -1;
  if (focused && place >= 0) {
    for (const chip of shown) if (chip !== focused) chip.remove();
    focused.before(...wanted.slice(0, place));
    focused.after(...wanted.slice(place + 1));
    return;
  }
  if (focused) $('wsSearch').focus();
  $('wsList').replaceChildren(...wanted);
}

function startRename(chip: HTMLElement, { id, name }: Workspace): void {
  const row = create('div', { className: `${chip.className} ws-renaming` });
  row.dataset.id = id;
  chip.replaceWith(row);
  editName(row, { className: 'ws-edit', value: name, placeholder: name }, (typed, byKey) => {
    row.replaceWith(chip);
    if (byKey) chip.focus();
    // The list may have been replaced meanwhile, even with another name, which an untouched field must not undo.
    const workspace = listed(workspaceState.WORKSPACES, id);
    if (workspace && typed && typed !== name) workspace.name = typed;
    persistWs();
    renderWsChips();
    refreshWsLock();
  });
}

function nameWorkspaceInView(): void {
  const { name = '', folder } = activeWs() ?? {};
  const label = $('wsInView');
  setText(label, name);
  label.title = folder ?? name;
}

/** Draws the rows. With `editId` that one becomes a name field, which takes the focus if the drop-down is open. */
export function renderWsChips(editId?: string): void {
  nameWorkspaceInView();
  // The rows hold the order that the user is making. The end of the drag draws them.
  if (isDragging()) return;
  const known = new Map(chips().map((chip) => [idOf(chip), chip]));
  const rows = wsMenuOrder().map((workspace) => {
    const chip = known.get(workspace.id) ?? newChip(workspace.id);
    known.delete(workspace.id);
    return paint(chip, workspace);
  });
  arrangeChips(rows);
  filtraEspacios($('wsMenu'), workspaceState._wsFiltro);
  const edited = listed(workspaceState.WORKSPACES, editId);
  const chip = edited && chipAt(rows.find((row) => idOf(row) === editId) ?? null);
  if (chip) startRename(chip, edited);
}

const USER_ORDER = 'wsUserOrder';

let dragged: HTMLElement | null = null;

const isDragging = () => dragged !== null;

/** The workspaces in the order of the menu. The list keeps its own, on which the number shortcuts count. */
function wsMenuOrder(): Workspace[] {
  const list = workspaceState.WORKSPACES;
  if (readStored(outside.storage, USER_ORDER) === '1') return [...list];
  return [...list.filter(({ shared }) => shared), ...list.filter(({ shared }) => !shared)];
}

/** Gives the list the order of the rows. A workspace that arrived during a drag has no row yet, and goes last. */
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
  // Heard on its way down, so that it need not bubble.
  list.addEventListener('zuv:web-drag-cancel', () => endDrag('cancelled'), true);
  list.addEventListener('keydown', moveByKey);
  $('wsMenu').addEventListener('dragover', followPointer);
  $('wsMenu').addEventListener('drop', (event) => dragged && event.preventDefault());
}
