// A panel that comes back into the page is laid out from scratch, and nearly all of that is spent on messages that are
// scrolled out of view. Those leave as empty boxes of their own height, and are filled again after the first paint.
import { followUser } from '../panels/following.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { restorePlace } from '../panels/scroll-place.ts';
import { chatState } from '../panels/state.ts';

const folded = new WeakMap<ChatPanel, HTMLElement[]>();

let nextFrame = 0;

/** Folds what the panels show out of view, while they are still in the page. */
export function fold(panels: ChatPanel[]): void {
  // Every height is read before the first is written, or each panel would be laid out once more.
  const found = panels.map((panel) => ({ panel, boxes: boxesOutOfView(panel) }));
  for (const { panel, boxes } of found) {
    for (const { message, height } of boxes) {
      Object.assign(message.style, { contentVisibility: 'hidden', height: `${height}px` });
    }
    const messages = boxes.map(({ message }) => message);
    if (messages.length > 0) folded.set(panel, [...(folded.get(panel) ?? []), ...messages]);
  }
}

function boxesOutOfView({ messages, stick }: ChatPanel): { message: HTMLElement; height: number }[] {
  const view = messages.getBoundingClientRect();
  return [...messages.querySelectorAll<HTMLElement>(':scope > .msg')].flatMap((message) => {
    const { top, bottom, height } = message.getBoundingClientRect();
    const outOfView = bottom < view.top || (!stick && top > view.bottom);
    const isFree = height > 0 && !message.style.contentVisibility && !message.contains(document.activeElement);
    return outOfView && isFree ? { message, height } : [];
  });
}

export function unfold(panel: ChatPanel): void {
  const messages = folded.get(panel);
  if (!messages) return;
  folded.delete(panel);
  followUser(panel);
  const before = panel.messages.scrollHeight;
  for (const { style } of messages) Object.assign(style, { contentVisibility: '', height: '' });
  if (panel.messages.scrollHeight !== before) restorePlace(panel);
}

function unfoldNext(): void {
  const panel = [chatState.activePanel, ...chatState.panels].find((one) => one && folded.has(one));
  if (!panel) return;
  unfold(panel);
  nextFrame = requestAnimationFrame(unfoldNext);
}

/**
 * Whether folded messages are in view: the panel may have more room than when it left, and those boxes have the heights
 * of another width.
 */
function showsFolded(panel: ChatPanel): boolean {
  const view = panel.messages.getBoundingClientRect();
  return (folded.get(panel) ?? []).some((message) => {
    const { top, bottom } = message.getBoundingClientRect();
    return bottom > view.top && top < view.bottom;
  });
}

/** Unfolds the panels: at once where it would be seen; otherwise one in each frame after the coming one. */
export function unfoldSoon(): void {
  for (const panel of chatState.panels.filter((one) => folded.has(one) && showsFolded(one))) unfold(panel);
  cancelAnimationFrame(nextFrame);
  nextFrame = requestAnimationFrame(() => {
    nextFrame = requestAnimationFrame(unfoldNext);
  });
}
