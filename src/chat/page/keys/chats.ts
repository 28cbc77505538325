import { addView, CHATS, chatState, requestClose, runUndo } from '../../../conversations/page/index.ts';
import { openFindInAgent } from '../find/index.ts';
import { snapStickyToBottom } from './ends.ts';
import { areChatsWithinReach } from './front.ts';

/** The chats of a workspace, as the view that the others cover or take the place of. */
export function addChats(): void {
  addView({
    name: CHATS,
    level: 'ground',
    element: () => document.querySelector('.chat-stage') as HTMLElement,
    // What came while they were hidden has moved no chat.
    onShow: snapStickyToBottom,
    chat: () => chatState.activePanel,
    find() {
      if (areChatsWithinReach()) openFindInAgent();
    },
    close() {
      if (chatState.activePanel && areChatsWithinReach()) void requestClose(chatState.activePanel);
    },
    undo: (redo) => !redo && runUndo(),
  });
}
