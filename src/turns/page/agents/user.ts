// What an agent does with panels must not take the user's next words to another chat.
import { chatState, setActivePanel } from '../../../conversations/page/index.ts';
import { isPopupOpen } from '../../../ui/page/index.ts';

/** Whether the user is in the middle of something that would end if the focus or the view went elsewhere. */
export function isOccupied(): boolean {
  const { activeElement: focused, body } = document;
  const isPressing = document.querySelector(':active') !== null;
  // What the application's own menus and dialogs hold stands beside the body.
  if (isPopupOpen() || isPressing || !body.contains(focused)) return true;
  // An empty composer may only be left over from the last message, but whoever opened a search is about to type.
  if (focused instanceof HTMLTextAreaElement) return focused.value !== '';
  return focused instanceof HTMLInputElement || (focused instanceof HTMLElement && focused.isContentEditable);
}

/** Makes a change that leaves the focus where it is, and the chat that the user last used. */
export function quietly<T>(change: () => T): T {
  const { activePanel, _bgSwitching } = chatState;
  chatState._bgSwitching = true;
  try {
    return change();
  } finally {
    chatState._bgSwitching = _bgSwitching;
    if (activePanel && !activePanel._disposed) setActivePanel(activePanel);
  }
}
