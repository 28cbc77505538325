import type { Dialog } from './dialog.ts';
import { intercept } from './elements.ts';
import type { Layer } from './layer.ts';
import type { Menus } from './menus.ts';

const AFTER_PRESS = ['mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'dblclick', 'contextmenu'] as const;
const CROSSINGS = [
  ...(['pointerover', 'pointerout', 'pointerenter', 'pointerleave', 'pointercancel'] as const),
  ...(['mouseover', 'mouseout', 'mouseenter', 'mouseleave'] as const),
];
/** Events that are never prevented here: if they could be, every scroll of the page would wait for this script. */
const SCROLLS = ['wheel', 'touchstart', 'touchmove', 'touchend', 'touchcancel'] as const;

/** Gives each gesture to whoever was pressed, wherever it ends. The page hears nothing of the shell's gestures. */
export function routePointer(layer: Layer, dialog: Dialog, menus: Menus | undefined): void {
  let shellPressed = false;
  const overShell = (event: MouseEvent) => dialog.isOpen() || menus?.covers(event) === true;

  function take(event: MouseEvent): void {
    event.stopImmediatePropagation();
    // Left alone, a press would take focus and selection from the page, and a right click open the browser's menu.
    if (event.type === 'contextmenu' || (event.type === 'mousedown' && !dialog.isOpen())) event.preventDefault();
    if (dialog.isOpen()) dialog.pointer(event);
    else if (event instanceof PointerEvent) menus?.pointer(event);
  }

  intercept(['pointerdown'], (event) => {
    shellPressed = overShell(event);
    if (shellPressed) take(event);
    else if (menus?.inUse()) menus.leave();
  });
  intercept(AFTER_PRESS, (event) => {
    if (shellPressed || (dialog.isOpen() && event.target === layer.host)) take(event);
  });
  intercept(['pointermove', 'mousemove'], (event) => {
    if (event.buttons ? shellPressed : overShell(event)) take(event);
    else menus?.pointerAway();
  });
  // The clicks that keys make are no part of the last gesture.
  intercept(['keydown'], () => {
    shellPressed = false;
  });
  intercept(
    [...CROSSINGS, ...SCROLLS],
    (event) => {
      if (event.target !== layer.host) return;
      event.stopImmediatePropagation();
      if (event.type === 'pointerleave') menus?.pointerAway();
    },
    true,
  );
}
