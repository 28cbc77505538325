// A chat that was just opened stays at its end while pictures and late content make it grow.
import { waits } from '../../waits.ts';
import { scrollToBottom } from '../grid/scrolling.ts';
import { pinIfFollowing, resumeFollowing } from '../panels/following.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';

const READING_MS = 120;
const STABLE_READINGS = 3;

const bound = new WeakSet<HTMLElement>();

function bindBottomOnImageLoad(panel: ChatPanel): void {
  if (bound.has(panel.messages)) return;
  bound.add(panel.messages);
  const follow = ({ target }: Event) => {
    if (target instanceof HTMLImageElement && panel.stick !== false) scrollToBottom(panel);
  };
  panel.messages.addEventListener('load', follow, true);
}

function keepPinned(panel: ChatPanel): void {
  const list = panel.messages;
  let height = -1;
  let stable = 0;
  const stop = outside.clock.every(READING_MS, () => {
    if (!list.isConnected || panel.stick === false) {
      stop();
    } else if (list.scrollHeight !== height) {
      stable = 0;
      height = list.scrollHeight;
      pinIfFollowing(panel);
    } else if (++stable >= STABLE_READINGS) {
      stop();
    }
  });
  outside.clock.after(waits.keepPinned, stop);
}

export function startAtEnd(panel: ChatPanel): void {
  resumeFollowing(panel);
  bindBottomOnImageLoad(panel);
  scrollToBottom(panel);
  keepPinned(panel);
}
