// The search fields of the editor that open a list to choose from.
import { create, hide, isShown, setShown } from '../../../ui/page/index.ts';

export interface Choice {
  /** Empty for none. */
  id: string;
  title: string;
  /** Stands after the title, fainter. */
  ws?: string;
  /** Whether somebody else reads the chat. */
  isShared?: boolean;
}

export interface Picker {
  field: HTMLInputElement;
  list: HTMLElement;
  choices(search: string): Choice[];
  chosen(): string;
  /** Chooses, and names the choice in the field. */
  set(id: string): void;
  save(): void;
  /** Stands in an empty list. */
  emptyText?: string;
  /** What the list was last drawn for. */
  search?: string;
}

export function choiceRow({ id, title, ws, isShared }: Choice): HTMLElement {
  const row = create('div', { className: 'kb-agent-item', role: 'option' });
  row.append(create('span', { className: 'a' }, title));
  if (ws) row.append(' ', create('span', { className: 'ws' }, `— ${ws}`));
  if (isShared) row.append(' ', create('span', { className: 'h-share' }, '↔ compartido'));
  row.dataset.id = id;
  return row;
}

const rowsOf = ({ list }: Picker) => [...list.querySelectorAll<HTMLElement>('[data-id]')];

function highlight(picker: Picker, row: HTMLElement | undefined): void {
  for (const other of rowsOf(picker)) other.classList.toggle('highlighted', other === row);
  picker.field.setAttribute('aria-activedescendant', row?.id ?? '');
  row?.scrollIntoView({ block: 'nearest' });
}

export function showList(picker: Picker, ...content: Node[]): void {
  picker.list.replaceChildren(...content);
  setShown(picker.list, true);
  picker.field.ariaExpanded = 'true';
}

function hideList({ field, list }: Picker): void {
  hide(list);
  field.ariaExpanded = 'false';
}

export function drawList(picker: Picker, search: string): void {
  picker.search = search;
  const rows = picker.choices(search).map(choiceRow);
  rows.forEach((row, place) => {
    row.id = `${picker.list.id}${place}`;
  });
  const current = rows.find(({ dataset }) => dataset.id === picker.chosen());
  current?.classList.add('sel');
  current?.setAttribute('aria-selected', 'true');
  const { emptyText } = picker;
  showList(picker, ...(rows.length > 0 || !emptyText ? rows : [create('div', { className: 'empty' }, emptyText)]));
  // The key that chooses must not choose "none" because nothing was found.
  highlight(picker, search.trim() ? rows.find(({ dataset }) => dataset.id) : current);
}

/** Closes the list without a choice: what was typed chose nothing. */
function dismissList(picker: Picker): void {
  hideList(picker);
  picker.set(picker.chosen());
}

function choose(picker: Picker, row: HTMLElement): void {
  picker.set(row.dataset.id ?? '');
  hideList(picker);
  picker.save();
}

function followKey(picker: Picker, event: KeyboardEvent): void {
  if (event.isComposing) return;
  if (event.key === 'Escape' && isShown(picker.list)) {
    event.preventDefault();
    // The next one is for the card.
    event.stopPropagation();
    dismissList(picker);
    // Whoever types on searches anew.
    picker.field.select();
    return;
  }
  if (!['ArrowDown', 'ArrowUp', 'Enter'].includes(event.key)) return;
  event.preventDefault();
  const rows = rowsOf(picker);
  const highlighted = rows.findIndex((row) => row.classList.contains('highlighted'));
  const row = rows[highlighted];
  if (!isShown(picker.list)) drawList(picker, '');
  else if (event.key === 'ArrowDown') highlight(picker, rows[(highlighted + 1) % rows.length]);
  else if (event.key === 'ArrowUp') highlight(picker, rows.at(Math.max(highlighted, 0) - 1));
  else if (row) choose(picker, row);
}

/** Starts a field with its list. `onInput` draws the list for what the field then holds. */
export function startPicker(picker: Picker, onInput: () => void): void {
  const { field, list } = picker;
  field.addEventListener('input', onInput);
  field.addEventListener('keydown', (event) => followKey(picker, event));
  field.addEventListener('focus', () => {
    field.select();
    drawList(picker, '');
  });
  field.addEventListener('mousedown', (event) => {
    if (document.activeElement === field) return isShown(list) ? undefined : drawList(picker, '');
    // The press would go on to place a caret, and nothing would stay selected.
    event.preventDefault();
    field.focus();
  });
  list.addEventListener('mousedown', (event) => {
    // The focus stays in the field.
    event.preventDefault();
    const row = event.target instanceof Element && event.target.closest<HTMLElement>('[data-id]');
    if (row && event.button === 0) choose(picker, row);
  });
  const closeFromOutside = ({ target }: Event) => {
    if (!isShown(list) || field.parentElement?.contains(target as Node)) return;
    dismissList(picker);
  };
  for (const type of ['mousedown', 'focusin']) field.closest('#kbEditor')?.addEventListener(type, closeFromOutside);
}
