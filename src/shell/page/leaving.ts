import { SAVE_EVENT } from '../window.ts';

/** Runs `save` before the window closes and whenever the document is dismissed; a close runs it twice. */
export function beforeLeaving(save: () => void): void {
  addEventListener(SAVE_EVENT, () => save());
  addEventListener('pagehide', () => save());
}
