// Scrolls chats: to their end, until the content has settled, and wherever the user's keys and wheel take them.
import type { Cancel } from '../../../base/clock.ts';
import { distanceToEnd } from '../../grid/scroll-cause.ts';
import { waits } from '../../waits.ts';
import {
  followUser,
  forgetGesture,
  isHeadingUp,
  pinIfFollowing,
  resumeFollowing,
  yieldToUser,
} from '../panels/following.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { acceptPlace, measure, restorePlace } from '../panels/scroll-place.ts';
import { chatState } from '../panels/state.ts';
import { drawNearby, goTo } from '../record/window.ts';

/** When the end is sought again, in ms: markdown, pictures and shrinking panels settle late. */
const PASSES_AFTER_CONTENT = [60, 160, 320, 600, 1000];
const PASSES_AFTER_LAYOUT = [50, 160, 360, 700, 1100];
const UP_KEYS = ['ArrowUp', 'PageUp', 'Home'];

const latePasses = new WeakMap<ChatPanel, Cancel>();
const sizeWatches = new WeakMap<ChatPanel, ResizeObserver>();

/** Seeks the end again at these times. That replaces the panel's earlier passes, and a scroll upwards ends them. */
function passLater(panel: ChatPanel, times: number[]): void {
  latePasses.get(panel)?.();
  const latePass = () => {
    followUser(panel);
    if (isHeadingUp(panel)) latePasses.get(panel)?.();
    else pinIfFollowing(panel);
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

export function scrollByPage(panel: ChatPanel, direction: -1 | 1): void {
  panel.messages.scrollBy(0, direction * panel.messages.clientHeight * 0.85);
  followUser(panel);
}

export function watchScrolling(panel: ChatPanel): void {
  const { messages } = panel;
  messages.addEventListener('scroll', () => {
    followUser(panel);
    showScrollBar(panel);
    drawNearby(panel);
  });
  messages.addEventListener('wheel', ({ deltaY }) => deltaY < 0 && yieldToUser(panel), { passive: true });
  messages.addEventListener('keydown', (event) => {
    if (UP_KEYS.includes(event.key)) yieldToUser(panel);
    jumpByListKey(panel, event);
  });
  const watch = new ResizeObserver(() => {
    followUser(panel);
    restorePlace(panel);
  });
  watch.observe(messages);
  sizeWatches.set(panel, watch);
}

export function unwatchScrolling(panel: ChatPanel): void {
  latePasses.get(panel)?.();
  forgetGesture(panel);
  panel._scrollTimer?.();
  sizeWatches.get(panel)?.disconnect();
}

/** Changes the content's size while the reader stays at their line, or at the end. */
export function keepingPlace(panel: ChatPanel, change: () => void): void {
  followUser(panel);
  acceptPlace(panel);
  change();
  restorePlace(panel);
}

export function jumpToEnd(panel: ChatPanel): void {
  resumeFollowing(panel);
  scrollToBottom(panel);
}

export function jumpToStart(panel: ChatPanel): void {
  const first = panel._allMsgs?.[0];
  if (first) goTo(panel, first);
  panel.messages.scrollTop = 0;
  const area = measure(panel);
  if (!area) return;
  panel.stick = distanceToEnd(area) < 1;
  yieldToUser(panel);
  acceptPlace(panel);
}

/** Goes to the chat's start or end. The browser itself would stop at the first or last message that is drawn. */
function jumpByListKey(panel: ChatPanel, event: KeyboardEvent): void {
  const { key, shiftKey, altKey, target } = event;
  if ((key !== 'Home' && key !== 'End') || shiftKey || altKey || target instanceof HTMLTextAreaElement) return;
  event.preventDefault();
  if (key === 'Home') jumpToStart(panel);
  else jumpToEnd(panel);
}
