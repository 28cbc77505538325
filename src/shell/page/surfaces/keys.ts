import { isBrowserKey } from '../../keys.ts';
import { onMac } from '../platform.ts';
import { unlessHandled } from '../unless-handled.ts';
import type { Dialog } from './dialog.ts';
import { intercept } from './elements.ts';
import type { Layer } from './layer.ts';
import type { Menus } from './menus.ts';

const OF_TYPING = [
  ...(['keypress', 'beforeinput', 'input', 'compositionstart', 'compositionupdate', 'compositionend'] as const),
  ...(['copy', 'cut', 'paste', 'selectstart', 'dragstart', 'focus', 'blur', 'focusin', 'focusout'] as const),
];

const alone = (event: KeyboardEvent) => !event.ctrlKey && !event.metaKey && !event.shiftKey;

export function routeKeys(layer: Layer, dialog: Dialog, menus: Menus | undefined): void {
  const taken = new Set<string>();
  let onlyAlt = false;

  function offerToMenus(event: KeyboardEvent): void {
    if (!menus) return;
    const entersBar = event.key === 'F10' && alone(event) && !event.altKey;
    if (menus.accelerate(event)) event.preventDefault();
    else if (entersBar) {
      event.preventDefault();
      if (!event.repeat) menus.enter('F10');
    }
  }

  /**
   * Passes a key that was pressed on the bar to what has the focus again, so the page hears of it there. False when
   * that used it.
   */
  function passOn(event: KeyboardEvent): boolean {
    event.stopImmediatePropagation();
    const isFree = document.activeElement?.dispatchEvent(new KeyboardEvent(event.type, event)) !== false;
    if (!isFree || isBrowserKey(event, onMac())) event.preventDefault();
    return isFree;
  }

  intercept(['keydown'], (event) => {
    menus?.yieldTo(event);
    const forShell = dialog.isOpen() || menus?.inUse() === true;
    onlyAlt = !forShell && event.key === 'Alt' && alone(event) && (onlyAlt || !event.repeat);
    // A key that is still held after it chose something must not go on to type in the page.
    const stillHeld = event.repeat && taken.has(event.code);
    if (!forShell && !stillHeld) {
      taken.delete(event.code);
      const mayCommand = event.ctrlKey || event.metaKey || event.altKey || /^F\d/.test(event.key);
      const isCommand = mayCommand && !event.isComposing;
      if (event.target === layer.host) {
        if (passOn(event) && isCommand) offerToMenus(event);
      } else if (isCommand) unlessHandled(event, () => offerToMenus(event));
      return;
    }
    event.stopImmediatePropagation();
    taken.add(event.code);
    if (dialog.isOpen()) return dialog.key(event);
    event.preventDefault();
    if (forShell) menus?.key(event);
  });

  intercept(['keyup'], (event) => {
    if (taken.delete(event.code)) event.stopImmediatePropagation();
    if (onlyAlt && event.key === 'Alt' && !dialog.isOpen()) menus?.enter('Alt');
    onlyAlt = false;
  });

  intercept(
    ['pointerdown', 'wheel', 'blur'],
    () => {
      onlyAlt = false;
    },
    true,
  );
  intercept(OF_TYPING, (event) => event.target === layer.host && event.stopImmediatePropagation());
}
