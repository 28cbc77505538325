// The keys of the chat view. Each press is offered to all of them.
import {
  addView,
  areChatsWithinReach,
  CHATS,
  chatInFront,
  chatState,
  chatViewHasKeys,
  focusPanel,
  isCommand,
  requestClose,
  runUndo,
} from '../../../conversations/page/index.ts';
import { focusNextControl, isPopupOpen } from '../../../ui/page/index.ts';
import { pasteState, pasteWithoutEvent } from '../composer/paste.ts';
import { openFindInAgent } from '../find/find-bar.ts';
import { outside } from '../outside.ts';
import { useClipboardByKey } from './clipboard.ts';
import { jumpByKey, snapStickyToBottom } from './ends.ts';
import { hideZoomBadge, zoomByKey } from './zoom.ts';

/** Adds the chats of a workspace, as the view that the others cover or take the place of. */
function addChats(): void {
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

/** Has Tab go from composer to composer. */
function tabToComposer(event: KeyboardEvent): void {
  const { panels } = chatState;
  if (event.key !== 'Tab' || panels.length === 0 || !areChatsWithinReach()) return;
  event.preventDefault();
  const current = panels.findIndex(({ input }) => input === document.activeElement);
  const next = current < 0 ? 0 : (current + (event.shiftKey ? -1 : 1)) % panels.length;
  focusPanel(panels.at(next) ?? null);
}

/** Has F6 go through every control, as Tab does elsewhere. */
function stepToControl(event: KeyboardEvent): void {
  if (event.key !== 'F6' || !chatViewHasKeys() || isPopupOpen()) return;
  event.preventDefault();
  focusNextControl(document.body, event.shiftKey);
}

/** The ms within which the browser's own event would have come. */
const EVENT_IS_LATE = 220;
const JUST_BEFORE = 50;

/** Pastes a picture without an event: some clipboards that hold it alone, as a screenshot, never tell the page. */
function pastePictureByKey(event: KeyboardEvent): void {
  if (!isCommand(event, 'v') || event.repeat) return;
  const panel = chatInFront();
  if (!panel || (event.target instanceof HTMLElement && event.target.isContentEditable)) return;
  const { clock } = outside;
  const pressedAt = clock.now();
  clock.after(EVENT_IS_LATE, () => {
    if (pasteState.lastPasteHandled < pressedAt - JUST_BEFORE) void pasteWithoutEvent(panel);
  });
}

export function startChatKeys(): void {
  addChats();
  document.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing || outside.updates.holdsInput()) return;
    for (const handle of [zoomByKey, tabToComposer, stepToControl, useClipboardByKey, jumpByKey]) handle(event);
    if (!event.defaultPrevented) pastePictureByKey(event);
  });
  window.addEventListener('keyup', ({ key }) => (key === 'Meta' || key === 'Control') && hideZoomBadge());
  // The key may be released in another window.
  window.addEventListener('blur', hideZoomBadge);
  window.addEventListener('focus', snapStickyToBottom);
  document.addEventListener('visibilitychange', () => document.hidden || snapStickyToBottom());
}
