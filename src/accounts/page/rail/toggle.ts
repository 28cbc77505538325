// In a narrow window the rail lies over the board while its button is on.
import { $, isPopupOpen } from '../../../ui/page/index.ts';

const button = () => $('railToggle');
const isOpen = () => button().ariaExpanded === 'true';

function setOpen(open: boolean): void {
  const rail = $('zuvModels');
  rail.classList.toggle('open', open);
  // So that Escape closes it after a press on its text, too.
  if (open) rail.tabIndex = -1;
  else rail.removeAttribute('tabindex');
  button().ariaExpanded = String(open);
}

export function startToggle(): void {
  const rail = $('zuvModels');
  button().addEventListener('click', () => {
    setOpen(!isOpen());
    if (isOpen()) $('railMain').focus();
  });
  rail.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || !isOpen()) return;
    event.stopPropagation();
    setOpen(false);
    button().focus();
  });
  // A menu or a dialog that the rail has opened is not beside it.
  const closeUnlessFor = (target: EventTarget | null) => {
    const isBeside = target instanceof Node && !rail.contains(target) && !button().contains(target);
    if (isOpen() && isBeside && !isPopupOpen()) setOpen(false);
  };
  document.addEventListener('pointerdown', ({ target }) => closeUnlessFor(target));
  // What Tab reaches behind it would be out of sight.
  for (const element of [rail, button()])
    element.addEventListener('focusout', ({ relatedTarget }) => closeUnlessFor(relatedTarget));
}
