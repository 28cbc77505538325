import { isBoardShown } from '../view/index.ts';
import { forgetLostKeys } from './inline/lost-keys.ts';
import { onBoardKey } from './keys.ts';
import { clearKbSel } from './selection.ts';

/** A click here leaves the selection as it is. */
const KEEPS_SELECTION = '.kb-col, #kbBoards, .kb-boards-menu, #kbEditor, .kb-ctx';

function onPageClick({ target }: MouseEvent): void {
  if (isBoardShown() && target instanceof Element && !target.closest(KEEPS_SELECTION)) clearKbSel();
}

/** Listens to what the user does on the board, beside the pointer on its cards. */
export function startHand(): void {
  document.addEventListener('keydown', onBoardKey);
  document.addEventListener('click', onPageClick);
  document.addEventListener('pointerdown', forgetLostKeys, true);
}
