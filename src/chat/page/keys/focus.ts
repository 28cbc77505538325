// Tab goes from composer to composer; F6 goes through every control, as Tab does elsewhere.
import { chatState, focusPanel } from '../../../conversations/page/index.ts';
import { focusNextControl, isPopupOpen } from '../../../ui/page/index.ts';
import { areChatsWithinReach, chatViewHasKeys } from './front.ts';

export function tabToComposer(event: KeyboardEvent): void {
  const { panels } = chatState;
  if (event.key !== 'Tab' || panels.length === 0 || !areChatsWithinReach()) return;
  event.preventDefault();
  const current = panels.findIndex(({ input }) => input === document.activeElement);
  // From the first of three, Shift+Tab gives -1, which at() reads as the last; from the last, Tab
  // gives 3 % 3 = 0. Without a focused composer, both directions start at the first.
  const next = current < 0 ? 0 : (current + (event.shiftKey ? -1 : 1)) % panels.length;
  focusPanel(panels.at(next) ?? null);
}

export function stepToControl(event: KeyboardEvent): void {
  // Unlike Tab, this does not depend on the lock of a missing folder.
  if (event.key !== 'F6' || !chatViewHasKeys() || isPopupOpen()) return;
  event.preventDefault();
  focusNextControl(document.body, event.shiftKey);
}
