// Where each chat is scrolled to. Only the user's own moves decide whether it follows its end.
import { distanceToEnd, isNearEnd, isResized, isUsersMove, type Measures } from '../../grid/scroll-cause.ts';
import type { ChatPanel } from './panel.ts';
import { stretchOf } from './stretch.ts';

/** Stands for the height of later messages that are not drawn: so far away, in px, is the end from anywhere else. */
const UNDRAWN = 1_000_000;

/** Draws a chat's last messages, if others are drawn. Given at the start, because drawing scrolls, too. */
let drawEnd: (panel: ChatPanel) => void;

export function drawEndBy(draw: typeof drawEnd): void {
  drawEnd = draw;
}

interface Place extends Measures {
  /** The first message in view and the part of it that lies above: that outlasts a change of width. */
  anchor?: { message: Element; above: number };
}

const places = new WeakMap<ChatPanel, Place>();

/** Measures where a chat is scrolled to. Nothing for an area that is hidden or out of the page. */
export function measure(panel: ChatPanel): Measures | undefined {
  const { scrollTop: top, scrollHeight, clientWidth: width, clientHeight: height } = panel.messages;
  const total = scrollHeight + (stretchOf(panel) ? UNDRAWN : 0);
  return height > 0 ? { top, total, width, height } : undefined;
}

function anchorOf({ messages }: ChatPanel): Place['anchor'] {
  const edge = messages.getBoundingClientRect().top;
  for (const message of messages.children) {
    const { top, bottom, height } = message.getBoundingClientRect();
    if (height > 0 && bottom > edge) return { message, above: (edge - top) / height };
  }
  return undefined;
}

/** Takes the position as it stands, without asking who chose it. */
export function acceptPlace(panel: ChatPanel): void {
  const now = measure(panel);
  if (now) places.set(panel, { ...now, anchor: panel.stick ? undefined : anchorOf(panel) });
}

/** Brings `stick` up to date with what the user did since the last look. */
export function noteScroll(panel: ChatPanel, headingUp: boolean): 'up' | 'to the end' | undefined {
  const now = measure(panel);
  if (!now) return undefined;
  const before = places.get(panel) ?? { ...now, top: 0 };
  // After a resize the old place is still needed, to put the chat back there.
  if (isResized(before, now) || now.top === before.top) return undefined;
  const byUser = !panel._prog && isUsersMove(before, now, headingUp);
  if (byUser) panel.stick = isNearEnd(now);
  acceptPlace(panel);
  if (!byUser) return undefined;
  if (now.top < before.top) return 'up';
  return distanceToEnd(now) < 1 ? 'to the end' : undefined;
}

function scrollTo(panel: ChatPanel, top: number, anchor?: Place['anchor']): void {
  panel._prog = true;
  panel.messages.scrollTop = top;
  panel._prog = false;
  const now = measure(panel);
  if (now) places.set(panel, { ...now, anchor });
}

export function pinToEnd(panel: ChatPanel): void {
  drawEnd(panel);
  scrollTo(panel, panel.messages.scrollHeight + 99_999);
}

/** Puts a chat back to where it was scrolled, after its area has changed its size or come back into the page. */
export function restorePlace(panel: ChatPanel): void {
  const { messages } = panel;
  if (!measure(panel)) return;
  if (panel.stick) {
    pinToEnd(panel);
    return;
  }
  const { anchor, top = messages.scrollTop } = places.get(panel) ?? {};
  if (anchor?.message.parentNode !== messages) {
    scrollTo(panel, top);
    return;
  }
  const box = anchor.message.getBoundingClientRect();
  const offBy = box.top + anchor.above * box.height - messages.getBoundingClientRect().top;
  scrollTo(panel, Math.round(messages.scrollTop + offBy), anchor);
}
