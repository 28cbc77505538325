import { type Cancel, type Clock, systemClock } from '../../base/clock.ts';
import { canonicalProductText } from '../product-text.ts';
import { $, hide, show } from './elements.ts';

const SHOWN_MS = 1600;

// The stored state is settled before any feature starts, and may already have something to say.
let clock: Clock = systemClock;
let cancelHiding: Cancel | undefined;

export function startToast(pageClock: Clock): void {
  clock = pageClock;
}

export function showToast(text: string, shownMs = SHOWN_MS): void {
  const toast = $('toast');
  toast.textContent = canonicalProductText(text);
  show(toast);
  cancelHiding?.();
  cancelHiding = clock.after(shownMs, () => hide(toast));
}
