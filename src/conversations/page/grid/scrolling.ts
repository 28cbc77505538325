// Keeping chats at their newest message, for as long as the user leaves them there.
import type { Cancel } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';
import { outside } from '../outside.ts';
import type { ChatPanel } from '../panel.ts';
import { renderEarlier } from '../record/index.ts';
import { chatState } from '../state.ts';
import { acceptPlace, noteScroll, pinToEnd, restorePlace } from './scroll-place.ts';

/** Markdown, pictures and shrinking panels settle late, so the end is sought again at these ms. */
const PASSES_AFTER_CONTENT = [60, 160, 320, 600, 1000];
const PASSES_AFTER_LAYOUT = [50, 160, 360, 700, 1100];
/** The first steps of a scroll upwards are still near the end; no pass undoes them within these ms. */
const GESTURE = 250;
const NEAR_START = 60;
const UP_KEYS = ['ArrowUp', 'PageUp', 'Home'];

const latePasses = new WeakMap<ChatPanel, Cancel>();
const leftEndAt = new WeakMap<ChatPanel, number>();
const sizeWatches = new WeakMap<ChatPanel, ResizeObserver>();

function yieldToUser(panel: ChatPanel): void {
  latePasses.get(panel)?.();
  if (panel.stick) leftEndAt.set(panel, outside.clock.monotonic());
  else leftEndAt.delete(panel);
}

const isLeavingEnd = (panel: ChatPanel) => outside.clock.monotonic() - (leftEndAt.get(panel) ?? -GESTURE) < GESTURE;

export function followUser(panel: ChatPanel): void {
  if (noteScroll(panel, isLeavingEnd(panel))) yieldToUser(panel);
}

/** One pass, now. */
export function pinIfFollowing(panel: ChatPanel): void {
  if (panel.stick !== false && !isLeavingEnd(panel)) pinToEnd(panel);
}

/** Replaces the panel's earlier passes. */
function passLater(panel: ChatPanel, times: number[]): void {
  latePasses.get(panel)?.();
  const latePass = () => {
    followUser(panel);
    pinIfFollowing(panel);
  };
  const timers = times.map((ms) => outside.clock.after(ms, latePass));
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(latePass);
    latePass();
  });
  latePasses.set(panel, () => {
    cancelAnimationFrame(frame);
    for (const cancel of timers) cancel();
  });
}

export function scrollToBottom(panel: ChatPanel): void {
  if (chatState._bgSwitching || !panel.messages) return;
  pinIfFollowing(panel);
  passLater(panel, PASSES_AFTER_CONTENT);
}

export function scrollAllToBottom(): void {
  for (const panel of chatState.panels) scrollToBottom(panel);
}

export function scrollStuckToBottom(): void {
  for (const panel of chatState.panels) passLater(panel, PASSES_AFTER_LAYOUT);
}

function showScrollBar(panel: ChatPanel): void {
  panel.messages.classList.toggle('scrolling', true);
  panel._scrollTimer?.();
  panel._scrollTimer = outside.clock.after(waits.scrollBar, () => panel.messages.classList.remove('scrolling'));
}

function drawEarlierAtTop(panel: ChatPanel): void {
  const { messages } = panel;
  if (!panel._renderStart || messages.clientHeight === 0 || messages.scrollTop >= NEAR_START) return;
  renderEarlier(panel);
  acceptPlace(panel);
}

export function scrollByPage(panel: ChatPanel, direction: -1 | 1): void {
  panel.messages.scrollBy(0, direction * panel.messages.clientHeight * 0.85);
  followUser(panel);
}

export function watchScrolling(panel: ChatPanel): void {
  const { messages } = panel;
  messages.addEventListener('scroll', () => {
    followUser(panel);
    showScrollBar(panel);
    drawEarlierAtTop(panel);
  });
  messages.addEventListener('wheel', ({ deltaY }) => deltaY < 0 && yieldToUser(panel), { passive: true });
  messages.addEventListener('keydown', ({ key }) => UP_KEYS.includes(key) && yieldToUser(panel));
  const watch = new ResizeObserver(() => {
    followUser(panel);
    restorePlace(panel);
  });
  watch.observe(messages);
  sizeWatches.set(panel, watch);
}

export function unwatchScrolling(panel: ChatPanel): void {
  latePasses.get(panel)?.();
  panel._scrollTimer?.();
  sizeWatches.get(panel)?.disconnect();
}
