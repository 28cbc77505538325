// A title may lose its card in the middle of a word, and a key may close the field in which the user types. The keys that
// follow were meant for it, and must not delete the cards that are chosen.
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

/**
 * Whether the key was meant for a field that is gone. That may be so until the user types no more for a moment, or presses
 * the mouse.
 */
export function isForLostField({ key }: KeyboardEvent): boolean {
  if (!forget) return false;
  const deletes = key === 'Backspace' || key === 'Delete';
  // Whoever walks over the cards knows where he is.
  if (deletes || key.length === 1) expectKeys();
  return deletes;
}
