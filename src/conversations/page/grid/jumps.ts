// Moves of a chat that the user asks for by a key.
import { distanceToEnd } from '../../grid/scroll-cause.ts';
import type { ChatPanel } from '../panel.ts';
import { goTo } from '../record/index.ts';
import { followUser, resumeFollowing, yieldToUser } from './following.ts';
import { acceptPlace, measure, restorePlace } from './scroll-place.ts';
import { scrollToBottom } from './scrolling.ts';

/** For a change of the content's size: the reader stays at their line, or at the end. */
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

/** The browser itself gets no further than to the first and the last message that are drawn. */
export function jumpByListKey(panel: ChatPanel, event: KeyboardEvent): void {
  const { key, shiftKey, altKey, target } = event;
  if ((key !== 'Home' && key !== 'End') || shiftKey || altKey || target instanceof HTMLTextAreaElement) return;
  event.preventDefault();
  if (key === 'Home') jumpToStart(panel);
  else jumpToEnd(panel);
}
