// What every floating menu and drop-down shares: its place in the window and its arrow keys.

const MARGIN = 8;
const CONTROLS = 'a[href], button, input, select, textarea, [contenteditable], [tabindex], pre';

/** Whether some menu, drop-down or dialog is on screen. */
export const isPopupOpen = () =>
  [...document.querySelectorAll('[role="menu"], [role="dialog"]')].some((popup) => popup.checkVisibility());

/** Places a popup as near to the point as the window allows. It must be shown, for it is measured. */
export function placeAt(popup: HTMLElement, x: number, y: number): void {
  const top = Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue('--shell-top')) || 0;
  popup.style.left = `${Math.max(MARGIN, Math.min(x, innerWidth - popup.offsetWidth - MARGIN))}px`;
  popup.style.top = `${Math.max(top + MARGIN, Math.min(y, innerHeight - popup.offsetHeight - MARGIN))}px`;
}

export function placeBelow(popup: HTMLElement, button: HTMLElement): void {
  const { left, bottom } = button.getBoundingClientRect();
  placeAt(popup, left, bottom + 6);
}

/** Moves the focus among the shown `stops` on an arrow key; answers whether the key was one. */
export function walkWithArrows(event: KeyboardEvent, stops: Iterable<HTMLElement>): boolean {
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return false;
  event.preventDefault();
  focusNext(stops, event.key === 'ArrowUp');
  return true;
}

/** Moves the focus to the next of the usable `stops`, around both ends. */
export function focusNext(stops: Iterable<HTMLElement>, backwards: boolean): void {
  const usable = [...stops].filter((stop) => !stop.matches(':disabled') && stop.checkVisibility());
  if (backwards) usable.reverse();
  const current = usable.indexOf(document.activeElement as HTMLElement);
  usable[(current + 1) % usable.length]?.focus();
}

function isTabStop(control: HTMLElement): boolean {
  if (control.closest('[inert]') || !control.checkVisibility({ visibilityProperty: true })) return false;
  // A block of code takes the focus only to be scrolled.
  return control.localName === 'pre' ? control.scrollWidth > control.clientWidth : control.tabIndex >= 0;
}

/** Does what Tab does by itself, but stays inside `area`. */
export function focusNextControl(area: HTMLElement, backwards: boolean): void {
  focusNext([...area.querySelectorAll<HTMLElement>(CONTROLS)].filter(isTabStop), backwards);
}
