import type { ChatPanel } from '../../../conversations/page/index.ts';

const waiting = new Set<ChatPanel>();

/** Scrolls to the end in the next frame, once however often it was asked, unless the user has scrolled away by then. */
export function followEnd(panel: ChatPanel): void {
  if (panel.stick === false) return;
  if (waiting.size === 0) requestAnimationFrame(scrollWaiting);
  waiting.add(panel);
}

function scrollWaiting(): void {
  const lists = [...waiting].filter(({ stick }) => stick !== false).map(({ messages }) => messages);
  waiting.clear();
  for (const list of lists) list.scrollTop = list.scrollHeight;
}
