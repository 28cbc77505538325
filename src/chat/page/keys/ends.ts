import { chatState, jumpToEnd, jumpToStart, liveChats, pinIfFollowing } from '../../../conversations/page/index.ts';
import { chatInFront, hasCommandKey } from './front.ts';

export function jumpByKey(event: KeyboardEvent): void {
  const { key, shiftKey, altKey } = event;
  if ((key !== 'ArrowUp' && key !== 'ArrowDown') || !hasCommandKey(event) || shiftKey || altKey) return;
  const panel = chatInFront();
  if (!panel) return;
  event.preventDefault();
  if (key === 'ArrowUp') jumpToStart(panel);
  else jumpToEnd(panel);
}

export function snapStickyToBottom(): void {
  const beside = liveChats().map(({ panel }) => panel);
  for (const panel of [...chatState.panels, ...beside]) pinIfFollowing(panel);
}
