import { $, hide, isShown, show } from './elements.ts';
import { borrowFocus, returnFocus } from './focus.ts';
import { followMenuKeys } from './menu.ts';
import { placeBelow } from './popup.ts';

export interface DropDown {
  close(): void;
  /** Wires the menu, once the page stands. */
  start(): void;
}

/** Makes a menu of what the markup holds below a button. Each opening fills it, and `first` then has the focus. */
export function createDropDown(
  buttonId: string,
  menuId: string,
  { fill, first }: { fill(): void; first(menu: HTMLElement): HTMLElement | null },
): DropDown {
  const menu = () => $(menuId);
  const button = () => $(buttonId);

  function open(): void {
    borrowFocus(menu());
    fill();
    show(menu());
    button().ariaExpanded = 'true';
    placeBelow(menu(), button());
    first(menu())?.focus();
  }

  function close(): void {
    returnFocus(menu(), button());
    hide(menu());
    button().ariaExpanded = 'false';
  }

  function closeFromOutside({ target }: Event): void {
    const inside = target instanceof Node && (menu().contains(target) || button().contains(target));
    if (!inside && isShown(menu())) close();
  }

  return {
    close,
    start() {
      button().addEventListener('click', () => (isShown(menu()) ? close() : open()));
      followMenuKeys(menu(), close);
      // While it descends: others keep their clicks from the document.
      document.addEventListener('click', closeFromOutside, true);
    },
  };
}
