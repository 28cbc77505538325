// Whether a chat is brought to its end. Everything that wants the end in view asks here, and the user comes first.
import type { Cancel } from '../../../base/clock.ts';
import { distanceToEnd, isNearEnd } from '../../grid/scroll-cause.ts';
import { outside } from './outside.ts';
import type { ChatPanel } from './panel.ts';
import { acceptPlace, measure, noteScroll, pinToEnd } from './scroll-place.ts';

/**
 * Steps of a scroll upwards within these ms of each other are one gesture, whose first steps are still near the end.
 */
const GESTURE = 1000;
/** How near its end, in px, a change of the status line catches a chat that had stopped following. */
const STATUS_REACH = 170;

/** The chats that the user is scrolling upwards. `owed`: the end was asked for meanwhile. */
const headingUp = new WeakMap<ChatPanel, { cancel: Cancel; owed?: boolean }>();

/** The chats to follow in the next frame, and whether their status line changed. */
const due = new Map<ChatPanel, boolean>();

/** The chats in which the user was taken to a place, which no status line takes them from; true near the end. */
const held = new WeakMap<ChatPanel, boolean>();

export const isHeadingUp = (panel: ChatPanel) => headingUp.has(panel);

export function forgetGesture(panel: ChatPanel): void {
  headingUp.get(panel)?.cancel();
  headingUp.delete(panel);
}

function endGesture(panel: ChatPanel): void {
  if (headingUp.get(panel)?.owed) followEnd(panel);
  forgetGesture(panel);
}

export function yieldToUser(panel: ChatPanel): void {
  const gesture = headingUp.get(panel);
  gesture?.cancel();
  headingUp.set(panel, { ...gesture, cancel: outside.clock.after(GESTURE, () => endGesture(panel)) });
}

/** Notes whether a held chat is near its end: it may have left the page by the time that it is released. */
function noteHeldPlace(panel: ChatPanel): void {
  const area = held.has(panel) && measure(panel);
  if (area) held.set(panel, isNearEnd(area));
}

export function followUser(panel: ChatPanel): void {
  noteHeldPlace(panel);
  const move = noteScroll(panel, isHeadingUp(panel));
  if (move === 'up') {
    yieldToUser(panel);
  } else if (move === 'to the end') {
    forgetGesture(panel);
    followEnd(panel);
  }
}

/** Shows the end of a chat that follows it: now, or after the gesture under way, unless that leads away from it. */
export function pinIfFollowing(panel: ChatPanel): void {
  if (panel.stick === false) return;
  const gesture = headingUp.get(panel);
  if (gesture) gesture.owed = true;
  else pinToEnd(panel);
}

/** Has a chat follow its end again, wherever the user had scrolled to, and however lately. */
export function resumeFollowing(panel: ChatPanel): void {
  forgetGesture(panel);
  panel.stick = true;
}

/** Keeps a chat where it has just been scrolled to, however near its end, until the user scrolls or writes. */
export function holdPlace(panel: ChatPanel): void {
  held.set(panel, false);
  noteHeldPlace(panel);
  panel.stick = false;
  acceptPlace(panel);
}

export function releasePlace(panel: ChatPanel): void {
  noteHeldPlace(panel);
  if (held.get(panel)) panel.stick = true;
  held.delete(panel);
}

function isWithinReach(panel: ChatPanel): boolean {
  const area = isHeadingUp(panel) || held.has(panel) ? undefined : measure(panel);
  return area !== undefined && distanceToEnd(area) <= STATUS_REACH;
}

function followDue(): void {
  const chats = [...due];
  due.clear();
  for (const [panel, statusChanged] of chats) {
    if (statusChanged && isWithinReach(panel)) panel.stick = true;
    pinIfFollowing(panel);
  }
}

/** Scrolls to the chat's end in the next frame, which lays the chat out anyway, and once however often it was asked. */
export function followEnd(panel: ChatPanel, { statusChanged = false } = {}): void {
  if (due.size === 0) requestAnimationFrame(followDue);
  due.set(panel, statusChanged || due.get(panel) === true);
}
