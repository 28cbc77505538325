// Moves of a chat that the user asks for by a key.
import { distanceToEnd } from '../../grid/scroll-cause.ts';
import type { ChatPanel } from '../panel.ts';
import { NEAR_TOP, renderEarlier } from '../record/index.ts';
import { followUser, resumeFollowing, yieldToUser } from './following.ts';
import { acceptPlace, measure, restorePlace } from './scroll-place.ts';
import { scrollToBottom } from './scrolling.ts';

/** Each message that is drawn makes every later frame dearer: the start of a longer chat takes another jump. */
const WINDOWS_PER_JUMP = 20;

const climbs = new WeakMap<ChatPanel, AbortController>();

/** For a change of the content's size: the reader stays at their line, or at the end. */
export function keepingPlace(panel: ChatPanel, change: () => void): void {
  followUser(panel);
  acceptPlace(panel);
  change();
  restorePlace(panel);
}

export function jumpToEnd(panel: ChatPanel): void {
  climbs.get(panel)?.abort();
  resumeFollowing(panel);
  scrollToBottom(panel);
}

/** Answers whether earlier messages remain. */
function climb(panel: ChatPanel): boolean {
  // Usually the last step's scroll has drawn them already.
  if (panel.messages.scrollTop < NEAR_TOP) renderEarlier(panel);
  panel.messages.scrollTop = 0;
  const area = measure(panel);
  if (!area) return false;
  panel.stick = distanceToEnd(area) < 1;
  yieldToUser(panel);
  acceptPlace(panel);
  return Boolean(panel._renderStart);
}

/** Drawing a long chat whole would stop the page, so it climbs one window a frame, until the user does something else. */
export function jumpToStart(panel: ChatPanel): void {
  climbs.get(panel)?.abort();
  const going = new AbortController();
  climbs.set(panel, going);
  const options = { capture: true, passive: true, signal: going.signal };
  for (const type of ['wheel', 'pointerdown', 'keydown']) panel.el.addEventListener(type, () => going.abort(), options);
  const drawn = panel._allMsgs;
  function step(left: number): void {
    const goesOn = !going.signal.aborted && panel._allMsgs === drawn && climb(panel) && left > 0;
    if (goesOn) requestAnimationFrame(() => step(left - 1));
    else going.abort();
  }
  step(WINDOWS_PER_JUMP);
}
