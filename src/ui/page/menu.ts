import { create, setShown } from './elements.ts';
import { focusNext, placeAt, walkWithArrows } from './popup.ts';

interface MenuEntry {
  label: string;
  /** What choosing it does. `at` is where it was chosen, for a menu that follows this one. */
  fn(at: { x: number; y: number }): void;
  id?: string;
  danger?: boolean;
  disabled?: boolean;
  /** What a disabled item waits for, shown under the label. */
  hint?: string;
  sep?: undefined;
}

export type MenuItem = MenuEntry | { sep: true };

export interface MenuOptions {
  /** A search box above the items. */
  filter?: boolean;
  /** Whether no item shows until something is typed. It needs `filter`. */
  searchOnly?: boolean;
  searchPh?: string;
  /** What the items act on: marked while the menu is open, and while one is that follows it. */
  about?: HTMLElement;
}

let open: { menu: HTMLElement; focusBefore: Element | null; about?: HTMLElement } | undefined;

let openings = 0;

/** The number of the menu that is open. */
export const menuOpen = (): number | null => (open ? openings : null);

/** What the item that is being chosen acts on. */
let chosenFor: HTMLElement | undefined;

export function startMenus(): void {
  const closeFromOutside = ({ target }: Event) => {
    if (!(target instanceof Node && open?.menu.contains(target))) closeKbCtx();
  };
  document.addEventListener('click', closeFromOutside);
  // What makes the user's own scrolling, not the scroll event: a chat that follows its agent scrolls all the time.
  for (const type of ['wheel', 'pointerdown']) {
    document.addEventListener(type, closeFromOutside, { capture: true, passive: true });
  }
  // Something may have taken the focus from the menu, a chat that finished loading for one.
  document.addEventListener('keydown', ({ key }) => key === 'Escape' && closeKbCtx());
}

export function closeKbCtx(): void {
  if (!open) return;
  const { menu, focusBefore, about } = open;
  open = undefined;
  about?.classList.remove('has-menu');
  if (menu.contains(document.activeElement) && focusBefore instanceof HTMLElement) {
    focusBefore.focus({ preventScroll: true });
  }
  menu.remove();
}

function itemElement(item: MenuItem): HTMLElement {
  if (item.sep) return create('div', { className: 'kb-ctx-sep', role: 'separator' });
  const className = item.danger ? 'kb-ctx-item danger' : 'kb-ctx-item';
  const button = create('button', { type: 'button', className, role: 'menuitem', disabled: item.disabled }, item.label);
  if (item.hint) button.append(create('span', { className: 'kb-ctx-hint' }, item.hint));
  if (item.id) button.id = item.id;
  button.addEventListener('click', (event) => {
    // The action may open another menu, which the same click would close at the document.
    event.stopPropagation();
    // A click made by a key has no place of its own.
    const { x, y } = event.detail > 0 ? event : button.getBoundingClientRect();
    chosenFor = open?.about;
    closeKbCtx();
    try {
      item.fn({ x, y });
    } finally {
      chosenFor = undefined;
    }
  });
  return button;
}

function searchBox(items: HTMLElement[], { searchOnly, searchPh = 'Buscar skill…' }: MenuOptions): HTMLElement {
  // The menu makes room for the whole hint.
  const box = create('input', {
    type: 'text',
    className: 'field kb-ctx-search',
    placeholder: searchPh,
    size: searchPh.length,
  });
  const filter = () => {
    const query = box.value.trim().toLowerCase();
    for (const item of items) setShown(item, query ? item.textContent.toLowerCase().includes(query) : !searchOnly);
  };
  box.addEventListener('input', filter);
  filter();
  return box;
}

/** Handles the keys of an open menu. None of them reaches the page. */
export function followMenuKeys(menu: HTMLElement, close: () => void): void {
  menu.addEventListener('keydown', (event) => {
    event.stopPropagation();
    if (event.isComposing) return;
    const stops = menu.querySelectorAll<HTMLElement>('input, button');
    if (walkWithArrows(event, stops) || (event.key !== 'Tab' && event.key !== 'Escape')) return;
    event.preventDefault();
    if (event.key === 'Tab') focusNext(stops, event.shiftKey);
    else close();
  });
}

/** Opens the page's small floating menu, one at a time. It takes the keyboard, and hands it back when it closes. */
export function kbCtxMenu(x: number, y: number, items: MenuItem[], options: MenuOptions = {}): HTMLElement {
  closeKbCtx();
  const menu = create('div', { id: 'kbCtxMenu', className: 'kb-ctx', role: 'menu', tabIndex: -1 });
  menu.append(...items.map(itemElement));
  const box = options.filter ? searchBox([...menu.querySelectorAll('button')], options) : undefined;
  if (box) menu.prepend(box);
  followMenuKeys(menu, closeKbCtx);
  const { about = chosenFor } = options;
  open = { menu, focusBefore: document.activeElement, about };
  openings++;
  about?.classList.add('has-menu');
  document.body.append(menu);
  placeAt(menu, x, y);
  (box ?? menu).focus({ preventScroll: true });
  return menu;
}
