// Only the end of a chat is drawn; the rest follows window by window as the user scrolls up.
import { textOf } from '../../../base/json.ts';
import { RENDER_MSG_CAP } from '../../../chat/drawn-text.ts';
import { distanceToEnd } from '../../grid/scroll-cause.ts';
import { dispText } from '../../message-kinds.ts';
import type { ChatMessage } from '../../records.ts';
import { acceptPlace, measure } from '../grid/index.ts';
import type { ChatPanel } from '../panel.ts';
import { isRetiredLine, renderMsgRange } from './draw.ts';

export const RENDER_TAIL = 30;

/** Nearer to the top than this, in pixels, earlier messages are due. */
export const NEAR_TOP = 60;

/** As much text as a short chat draws within a frame. */
const SLICE_CHARACTERS = 8000;

const sizeWatchers = new WeakMap<ChatPanel, ResizeObserver>();

/** Where a chat began before its first slice, and the wait for the moment to go back to that. */
const beforeSlices = new WeakMap<ChatPanel, { first: Element | null; start: number; waiting?: AbortController }>();

/** A window holds one message at least, and beyond that no more text than one may: its layout stops the whole page. */
function windowStart(messages: ChatMessage[], end: number, characters = RENDER_MSG_CAP): number {
  let room = characters;
  let count = 0;
  for (const message of messages.slice(Math.max(0, end - RENDER_TAIL), end).reverse()) {
    room -= textOf(dispText(message)).length;
    if (room < 0 && count > 0) break;
    count++;
  }
  return end - count;
}

function prependWindow(panel: ChatPanel, end: number, characters?: number): void {
  const list = panel.messages;
  const anchor = list.firstElementChild;
  const topOfAnchor = () => anchor?.getBoundingClientRect().top ?? 0;
  const before = topOfAnchor();
  panel._renderStart = windowStart(panel._allMsgs ?? [], end, characters);
  renderMsgRange(panel, panel._renderStart, end, true);
  // Measured on an element: heights are rounded, and the browser's own anchoring may have moved the view already.
  const moved = anchor ? topOfAnchor() - before : list.scrollHeight;
  list.scrollBy({ top: moved, behavior: 'instant' });
}

/** Without moving what is in view. It goes on past windows that add next to nothing, for no scroll would follow them. */
export function renderEarlier(panel: ChatPanel): void {
  const list = panel.messages;
  while (panel._renderStart) {
    prependWindow(panel, panel._renderStart);
    if (list.scrollTop >= NEAR_TOP || list.clientHeight === 0) return;
  }
}

/** For whoever draws far back while the user goes on working. What is in view does not move. */
export function drawEarlierSlice(panel: ChatPanel): void {
  const start = panel._renderStart;
  if (!start) return;
  const before = beforeSlices.get(panel) ?? { first: panel.messages.firstElementChild, start };
  before.waiting?.abort();
  beforeSlices.set(panel, before);
  prependWindow(panel, start, SLICE_CHARACTERS);
  acceptPlace(panel);
}

function forgetSlices(panel: ChatPanel): void {
  beforeSlices.get(panel)?.waiting?.abort();
  beforeSlices.delete(panel);
}

/** Thousands of drawn messages slow every key and frame of the page, so they go once the chat is back at its end. */
export function dropSlicesAtEnd(panel: ChatPanel): void {
  const before = beforeSlices.get(panel);
  if (!before) return;
  const list = panel.messages;
  const dropIfAtEnd = () => {
    const area = measure(panel);
    if (!panel.stick || !area || distanceToEnd(area) >= 1) return;
    forgetSlices(panel);
    if (before.first?.parentNode !== list) return;
    const hadFocus = list.contains(document.activeElement);
    while (before.first.previousSibling) before.first.previousSibling.remove();
    if (hadFocus && !list.contains(document.activeElement)) list.focus({ preventScroll: true });
    panel._renderStart = before.start;
    keepScrollable(panel);
    acceptPlace(panel);
  };
  before.waiting?.abort();
  before.waiting = new AbortController();
  list.addEventListener('scroll', dropIfAtEnd, { signal: before.waiting.signal });
  dropIfAtEnd();
}

/** A list that its messages do not fill cannot be scrolled up. Its size is known only after layout, and may grow later. */
function keepScrollable(panel: ChatPanel): void {
  const list = panel.messages;
  sizeWatchers.get(panel)?.disconnect();
  if (!panel._renderStart) return;
  const watcher = new ResizeObserver(() => {
    if (list.clientHeight > 0 && list.scrollHeight - list.clientHeight < NEAR_TOP) renderEarlier(panel);
  });
  watcher.observe(list, { box: 'border-box' });
  sizeWatchers.set(panel, watcher);
}

export function renderConversation(panel: ChatPanel, messages: ChatMessage[]): void {
  forgetSlices(panel);
  panel.messages.replaceChildren();
  panel._allMsgs = messages.filter((message) => !isRetiredLine(message));
  panel._renderStart = windowStart(panel._allMsgs, panel._allMsgs.length);
  renderMsgRange(panel, panel._renderStart, panel._allMsgs.length);
  keepScrollable(panel);
}
