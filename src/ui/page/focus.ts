// Where the words go that are typed after a press on a button, or after a popup.

const focusBefore = new WeakMap<HTMLElement, Element | null>();

/**
 * Has a pressed button leave the cursor in the text that is being written, as on a toolbar. One that closes its popup
 * leaves it there, so that the popup hands it back.
 */
export function startFocus(): void {
  document.addEventListener('mousedown', (event) => {
    const button = event.target instanceof Element && event.target.closest('button');
    // It would not be dragged either.
    if (!button || button.closest('[draggable="true"]')) return;
    if (document.activeElement instanceof HTMLTextAreaElement || button.ariaExpanded === 'true') event.preventDefault();
  });
}

/** Remembers the focus before a popup takes it. */
export function borrowFocus(popup: HTMLElement): void {
  if (!popup.contains(document.activeElement)) focusBefore.set(popup, document.activeElement);
}

/** Gives a focus that is in the popup back to where it was, or else to `otherwise`. */
export function returnFocus(popup: HTMLElement, otherwise?: HTMLElement | null): void {
  for (const next of [focusBefore.get(popup), otherwise]) {
    if (popup.contains(document.activeElement) && next instanceof HTMLElement) next.focus({ preventScroll: true });
  }
  focusBefore.delete(popup);
}
