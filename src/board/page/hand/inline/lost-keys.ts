// A title may lose its card in the middle of a word. The keys that follow were meant for it, and must not delete the cards
// that are chosen.
import type { Cancel } from '../../../../base/clock.ts';
import { outside } from '../../outside.ts';

const PAUSE = 1500;

let forget: Cancel | undefined;

export function forgetLostKeys(): void {
  forget?.();
  forget = undefined;
}

export function expectKeys(): void {
  forgetLostKeys();
  forget = outside.clock.after(PAUSE, forgetLostKeys);
}

/** Whether the key was meant for a title that is gone. That may be so until the user pauses, or presses the mouse. */
export function isForLostTitle({ key }: KeyboardEvent): boolean {
  if (!forget) return false;
  expectKeys();
  return key === 'Backspace' || key === 'Delete';
}
