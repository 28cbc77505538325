import { outside } from '../outside.ts';
import { addChats } from './chats.ts';
import { useClipboardByKey } from './clipboard.ts';
import { jumpByKey, snapStickyToBottom } from './ends.ts';
import { stepToControl, tabToComposer } from './focus.ts';
import { pastePictureByKey } from './picture.ts';
import { hideZoomBadge, zoomByKey } from './zoom.ts';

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
