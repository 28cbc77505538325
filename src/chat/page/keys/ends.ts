/*
 * Moves the chat in front to its start or end by key, and brings chats that follow their end back
 * to it.
 */
import {
  chatInFront,
  chatState,
  hasCommandKey,
  jumpToEnd,
  jumpToStart,
  ownPanels,
  pinIfFollowing,
} from '../../../conversations/page/index.ts';

export function jumpByKey(event: KeyboardEvent): void {
  const { key, shiftKey, altKey } = event;
  if ((key !== 'ArrowUp' && key !== 'ArrowDown') || !hasCommandKey(event) || shiftKey || altKey) return;
  const panel = chatInFront();
  if (!panel) return;
  // Without a chat in front, the browser keeps the key.
  event.preventDefault();
  if (key === 'ArrowUp') jumpToStart(panel);
  else jumpToEnd(panel);
}

export function snapStickyToBottom(): void {
  for (const panel of [...chatState.panels, ...ownPanels()]) pinIfFollowing(panel);
}
