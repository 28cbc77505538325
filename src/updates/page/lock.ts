// While the application may be about to begin anew, nothing that is typed would be kept: so nothing can be typed.

import type { Clock } from '../../base/clock.ts';
import { closeModal, create, openModal } from '../../ui/page/index.ts';
import { texts } from './texts.ts';

const HELD = [
  'keydown',
  'keypress',
  'beforeinput',
  'input',
  'paste',
  'drop',
  'dragover',
  'pointerdown',
  'mousedown',
  'click',
  'contextmenu',
];
/** When the lock ends by itself. A restart that was meant ends the process within seconds. */
const HEALS_AFTER = 20_000;

/** Lets the input go. There while it is held. */
let release: (() => void) | undefined;

function refuse(event: Event): void {
  event.stopPropagation();
  event.preventDefault();
}

export const holdsInput = () => release !== undefined;

export function showUpdatingOverlay(clock: Clock): void {
  if (release) return;
  const text = create('p', { className: 'dialog-text' }, texts.updating);
  const overlay = create('div', { id: 'zuvUpdatingOverlay', className: 'backdrop', tabIndex: -1 }, text);
  document.body.append(overlay);
  // It takes the focus from the composer, and gives it back.
  openModal(overlay, { focus: overlay });
  for (const type of HELD) document.addEventListener(type, refuse, true);
  const cancel = clock.after(HEALS_AFTER, hideUpdatingOverlay);
  release = () => {
    cancel();
    for (const type of HELD) document.removeEventListener(type, refuse, true);
    closeModal(overlay);
    overlay.remove();
  };
}

export function hideUpdatingOverlay(): void {
  release?.();
  release = undefined;
}
