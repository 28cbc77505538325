// What an agent does with panels must not take the user's next words to another chat.
import { chatState, setActivePanel } from '../../../conversations/page/index.ts';
import { isModalOpen } from '../../../ui/page/index.ts';

/** In the middle of something that would end if the focus went elsewhere. */
export function isOccupied(): boolean {
  const focused = document.activeElement;
  if (isModalOpen()) return true;
  if (focused instanceof HTMLTextAreaElement || focused instanceof HTMLInputElement) return focused.value !== '';
  return focused instanceof HTMLElement && focused.isContentEditable;
}

/** The focus stays, and so does the chat that the user last used. */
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
