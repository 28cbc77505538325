// A double click where one was enough: by its second half a menu may have closed, a question or another view have opened,
// or another card may have moved here.

const POPUPS = '[role="menu"], [role="listbox"], [role="dialog"], [role="alertdialog"]';
const CARDS = 'article';
const VIEWS = '.screen > *, body > *';

const placeAt = ({ target }: Event) =>
  target instanceof Element ? target.closest(`${POPUPS}, ${CARDS}, ${VIEWS}`) : null;

let pressed: Element | null = null;

/** Drops the second half of a double click when something else lies there by now, such as the button that agrees. */
function swallowStray(event: MouseEvent): void {
  if (event.detail < 2) pressed = placeAt(event);
  else if (placeAt(event) !== pressed) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

export function startSecondPress(): void {
  for (const type of ['mousedown', 'click', 'dblclick'] as const) window.addEventListener(type, swallowStray, true);
}
