// A chat may show a stretch of itself that does not reach its end. Its last messages then stay in the list, out of view:
// so whatever is added meanwhile lands below them, never below the stretch, and the way back takes no drawing.
import type { ChatPanel } from './panel.ts';

export interface Stretch {
  /** Stands between the stretch and the chat's last messages. */
  border: Comment;
  /** The number of the message that follows the stretch. */
  end: number;
  /** The number of the first of the last messages. */
  tail: number;
  hider: MutationObserver;
}

const stretches = new WeakMap<ChatPanel, Stretch>();

/** The stretch that a chat shows; nothing while it is drawn up to its end. */
export const stretchOf = (panel: ChatPanel): Stretch | undefined => stretches.get(panel);

function setDisplay(nodes: Iterable<Node>, display: string): void {
  for (const node of nodes) if (node instanceof HTMLElement) node.style.display = display;
}

function hideBelow(border: Comment): void {
  for (let next = border.nextElementSibling; next; next = next.nextElementSibling) setDisplay([next], 'none');
}

/** Shows elements that leave the list: they may come back to it, or to another. */
function showRemoved(changes: MutationRecord[]): void {
  for (const { removedNodes } of changes) setDisplay(removedNodes, '');
}

/** Begins a stretch: hides the last messages. `border` stands above the first of them, which has the number `tail`. */
export function leaveEnd(panel: ChatPanel, border: Comment, tail: number): Stretch {
  const hider = new MutationObserver((changes) => {
    showRemoved(changes);
    hideBelow(border);
  });
  hideBelow(border);
  hider.observe(panel.messages, { childList: true });
  const stretch = { border, end: tail, tail, hider };
  stretches.set(panel, stretch);
  return stretch;
}

/** Ends a stretch: what is drawn above and below the border becomes one. */
export function joinEnd(panel: ChatPanel): void {
  const stretch = stretches.get(panel);
  if (!stretch) return;
  stretches.delete(panel);
  showRemoved(stretch.hider.takeRecords());
  stretch.hider.disconnect();
  stretch.border.remove();
  setDisplay(panel.messages.children, '');
}
