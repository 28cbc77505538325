import { chatState, jumpToEnd, jumpToStart, pinIfFollowing } from '../../../conversations/page/index.ts';
import { outside } from '../outside.ts';
import { chatInFront, chatViewHasKeys, hasCommandKey } from './front.ts';

export function jumpByKey(event: KeyboardEvent): void {
  const { code, shiftKey, altKey } = event;
  if ((code !== 'ArrowUp' && code !== 'ArrowDown') || !hasCommandKey(event) || shiftKey || altKey) return;
  const panel = chatInFront();
  if (!panel || !chatViewHasKeys() || outside.board.isEditorOpen()) return;
  event.preventDefault();
  if (code === 'ArrowUp') jumpToStart(panel);
  else jumpToEnd(panel);
}

export function snapStickyToBottom(): void {
  for (const panel of [...chatState.panels, outside.manager.panel]) if (panel) pinIfFollowing(panel);
}
