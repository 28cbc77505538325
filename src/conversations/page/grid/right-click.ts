// A right click in a chat: fields and selected text have the edit menu, everything else the menu of the chat.
import { isEditable } from '../../../shell/page/index.ts';

/** How near the selection a click counts as on it, in px: half of what parts the letters of two lines. */
const NEAR = 4;

function isOnSelection({ clientX: x, clientY: y }: MouseEvent): boolean {
  const selection = getSelection();
  if (!selection?.rangeCount || selection.toString() === '') return false;
  // That of a field has no boxes here.
  return [...selection.getRangeAt(0).getClientRects()].some(
    ({ left, right, top, bottom }) => x >= left - NEAR && x <= right + NEAR && y >= top - NEAR && y <= bottom + NEAR,
  );
}

/** Opens the chat's menu at a right click, but not in a field or on selected text. `open` gets the pointer's place. */
export function offerChatMenu(chat: HTMLElement, open: (x: number, y: number) => void): void {
  let wasOnSelection = false;
  // A Mac selects the word under the pointer before it tells of the click.
  chat.addEventListener('mousedown', (event) => {
    wasOnSelection = isOnSelection(event);
  });
  chat.addEventListener('contextmenu', (event) => {
    // Left alone, it gets the shell's menu.
    if (isEditable(event) || (wasOnSelection && isOnSelection(event))) return;
    event.preventDefault();
    open(event.clientX, event.clientY);
  });
}
