import { isPressed } from '../../accelerator.ts';
import type {
  EntryView,
  ItemView,
  Listen,
  MenuName,
  ToMain,
  ToPage,
  TrayPicture,
  TrayView,
} from '../../surface-messages.ts';
import { createBar, type Title } from './bar.ts';
import { intercept, neighbour, type Point } from './elements.ts';
import { lendFocus } from './focus.ts';
import type { Layer } from './layer.ts';
import { createPanels } from './panels.ts';

/** The bar and the open menus. They get the keys while they are in use, and the focus once a key moves in them. */
export interface Menus {
  inUse(): boolean;
  covers(point: Point): boolean;
  pointer(event: PointerEvent): void;
  /** The pointer is over the page. */
  pointerAway(): void;
  /** Lets the bar go when a key is typing and no menu is open: a stray Alt must not cost a letter. */
  yieldTo(event: KeyboardEvent): void;
  key(event: KeyboardEvent): void;
  /** Hands the keys to the bar. After Alt the focus waits for the next one: a stray press must cost no accent either. */
  enter(by: 'Alt' | 'F10'): void;
  leave(): void;
  /** Chooses the item that has this accelerator. False when none has. */
  accelerate(event: KeyboardEvent): boolean;
}

function itemFor(entries: EntryView[], event: KeyboardEvent): ItemView | undefined {
  for (const entry of entries) {
    if (entry === 'separator' || !entry.enabled) continue;
    const found = entry.submenu ? itemFor(entry.submenu, event) : entry.keys && isPressed(entry.keys, event) && entry;
    if (found) return found;
  }
  return undefined;
}

export function createMenus(layer: Layer, hasBar: boolean, on: Listen<ToPage>, post: (message: ToMain) => void): Menus {
  const bar = createBar(layer, hasBar);
  const focus = lendFocus(layer.host);
  const panels = createPanels(layer, focus, (item) => choose(title?.menu ?? 'popup', item));
  let title: Title | undefined;
  let entries: EntryView[] = [];
  let hovering = false;
  // The bar is an empty strip in the first frame, which is the page's; a user who is quicker than that need not wait.
  let started = false;
  // A menu in use stays as it is, so that no other item slides under the pointer.
  let waiting: { entries?: EntryView[]; tray?: TrayView; image?: TrayPicture } = {};

  const inUse = () => title !== undefined || panels.isOpen();

  function redraw(changes: typeof waiting = {}): void {
    Object.assign(waiting, changes);
    if (!started || inUse()) return;
    if (waiting.entries) bar.setEntries(waiting.entries);
    if (waiting.tray) bar.setTray(waiting.tray);
    if (waiting.image) void bar.setTrayImage(waiting.image);
    waiting = {};
  }

  function start(): void {
    started = true;
    redraw();
  }

  function leave(): void {
    title = undefined;
    focus.giveBack();
    panels.close();
    bar.light(undefined);
    redraw();
  }

  function choose(menu: MenuName, { id }: ItemView): void {
    leave();
    post({ surface: 'choice', menu, id });
  }

  function goTo(next: Title | undefined, open: boolean): void {
    if (!inUse()) layer.raise();
    title = next;
    bar.light(next);
    if (open && next?.item.submenu) {
      const { left, right, bottom } = next.element.getBoundingClientRect();
      panels.open(next.item.submenu, { x: left, y: bottom, xBack: right });
    } else panels.close();
  }

  function goToByKey(next: Title | undefined, open: boolean): void {
    goTo(next, open);
    if (!panels.press('Home') && next) focus.moveTo(next.element);
  }

  function use(chosen: Title): void {
    if (chosen.item.submenu) goTo(chosen, true);
    else choose(chosen.menu, chosen.item);
  }

  function pointerDown(event: PointerEvent): void {
    if (panels.contains(event)) return;
    start();
    const onTray = bar.isOnTray(event);
    const pressed = onTray && event.button === 2 ? bar.trayTitle() : bar.titleAt(event);
    if (pressed && !(pressed === title && panels.isOpen())) use(pressed);
    else leave();
    if (onTray && event.button === 0) post({ surface: 'tray-click' });
  }

  function pointerMove(event: PointerEvent): void {
    const under = title && panels.isOpen() ? bar.titleAt(event) : undefined;
    if (under?.item.submenu && under !== title) goTo(under, true);
    else if (panels.isOpen()) panels.hover(event);
    else bar.light(title, event);
    hovering = true;
  }

  function accelerate(event: KeyboardEvent): boolean {
    const item = itemFor(entries, event);
    if (item && !event.repeat) choose('bar', item);
    return item !== undefined;
  }

  function key(event: KeyboardEvent): void {
    const { key } = event;
    const open = panels.isOpen();
    if (accelerate(event) || event.ctrlKey || event.metaKey || panels.press(key)) return;
    if (key === 'Escape' || key === 'F10' || key === 'Alt' || key === 'Tab') {
      if (!event.repeat) leave();
    } else if (title && (key === 'ArrowLeft' || key === 'ArrowRight')) {
      goToByKey(neighbour(bar.titles(), title, key === 'ArrowLeft' ? -1 : 1), open);
    } else if (title && !open && ['ArrowDown', 'ArrowUp', 'Enter'].includes(key)) {
      use(title);
      panels.press(key === 'ArrowUp' ? 'End' : 'Home');
    }
  }

  requestAnimationFrame(() => setTimeout(start));
  on('bar', (message) => {
    entries = message.entries;
    redraw({ entries });
  });
  on('tray', ({ tray }) => redraw({ tray }));
  on('tray-image', (image) => redraw({ image }));
  on('tray-ahead', ({ images }) => void bar.drawAhead(images));
  on('popup', ({ entries: items, x, y }) => {
    leave();
    if (items.length === 0) return;
    layer.raise();
    panels.open(items, { x: x + 1, y: y + 1, xBack: x, yBack: y });
  });
  intercept(['blur', 'resize'], ({ target }) => target === window && leave());

  return {
    inUse,
    covers: (point) => panels.isOpen() || bar.covers(point),
    pointer(event) {
      if (event.type === 'pointerdown') pointerDown(event);
      if (event.type === 'pointermove') pointerMove(event);
      if (event.type === 'pointerup') panels.release(event);
    },
    pointerAway() {
      if (hovering) bar.light(title);
      hovering = false;
    },
    yieldTo({ key }) {
      if (title && !panels.isOpen() && (key.length === 1 || key === 'Backspace' || key === 'Dead')) leave();
    },
    key,
    enter(by) {
      start();
      (by === 'Alt' ? goTo : goToByKey)(bar.titles()[0], false);
    },
    leave,
    accelerate,
  };
}
