import { isBoardShown } from '../view/shown.ts';
import { isTyping } from './elements.ts';
import { expectKeys, forgetLostKeys } from './inline/lost-keys.ts';
import { onBoardKey } from './keys.ts';
import { clearKbSel } from './selection.ts';

/** Where a click leaves the selection as it is. */
const KEEPS_SELECTION = '.kb-col, #kbBoards, #kbProjects, .kb-boards-menu, #kbEditor, .kb-ctx';

function onPageClick(event: MouseEvent): void {
  if (!isBoardShown()) return;
  // Not by the target's parents: what was clicked may have been drawn anew by now.
  const keeps = event.composedPath().some((part) => part instanceof Element && part.matches(KEEPS_SELECTION));
  if (!keeps) clearKbSel();
}

let typedIn: EventTarget | null = null;

/** Hears the key before it closes the field. In a card that was only read, nothing was typed. */
function noteTyping(event: Event): void {
  if (event.type === 'input') typedIn = event.target;
  if (event.target === typedIn && isBoardShown() && isTyping(event)) expectKeys();
}

/** Listens to what the user does on the board, beside the pointer on its cards. */
export function startHand(): void {
  for (const type of ['input', 'keydown']) document.addEventListener(type, noteTyping, true);
  document.addEventListener('keydown', onBoardKey);
  document.addEventListener('click', onPageClick);
  document.addEventListener('pointerdown', forgetLostKeys, true);
}
