import type { ChatMessage } from '../../records.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { messageOf } from '../record/draw.ts';
import { backToEnd } from '../record/window.ts';

/** Whether the user reads further up, or copies from there. */
export const isBeingRead = ({ messages, stick }: ChatPanel) =>
  messages.checkVisibility() && (stick === false || getSelection()?.isCollapsed === false);

/** Removes what the history has lost, also what would only be drawn once the user scrolls up to it. */
export function undrawAll(panel: ChatPanel, lost: readonly ChatMessage[]): void {
  // A chat that was not restored yet is drawn then.
  if (!panel._allMsgs || lost.length === 0) return;
  backToEnd(panel);
  const gone = new Set<ChatMessage | undefined>(lost);
  const { _allMsgs, _renderStart = 0 } = panel;
  const isLeft = (message: ChatMessage) => !gone.has(message);
  panel._allMsgs = _allMsgs.filter(isLeft);
  panel._renderStart = _allMsgs.slice(0, _renderStart).filter(isLeft).length;
  for (const element of [...panel.messages.children]) if (gone.has(messageOf(element))) element.remove();
}
