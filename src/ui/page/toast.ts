import { type Cancel, type Clock, systemClock } from '../../base/clock.ts';
import { canonicalProductText } from '../product-text.ts';
import { $, create, setShown } from './elements.ts';

const SHOWN_MS = 1600;
const LETTER_MS = 50;

// The stored state is settled before any feature starts, and may already have something to say.
let clock: Clock = systemClock;
let cancelHiding: Cancel | undefined;
/** The texts that are held. The latest is the one shown. */
let standing: { text: string }[] = [];

export function startToast(pageClock: Clock): void {
  clock = pageClock;
}

/** Shows a text; without one the toast is hidden. */
function draw(text: string | undefined): void {
  cancelHiding?.();
  cancelHiding = undefined;
  if (text !== undefined) $('toast').textContent = canonicalProductText(text);
  setShown($('toast'), text !== undefined);
}

export function showToast(text: string, shownMs = SHOWN_MS): void {
  draw(text ?? '');
  cancelHiding = clock.after(shownMs, () => draw(standing.at(-1)?.text));
}

/** Shows a text that is long, or comes while the user looks elsewhere. It stays until it can have been read. */
export const showSentence = (text: string) => showToast(text, SHOWN_MS + text.length * LETTER_MS);

/** Tells a screen reader alone, once it is silent. */
export const say = (text: string) => $('spoken').replaceChildren(create('p', {}, text));

/** Shows a text until the answer is called, for work that goes on behind the user's. It returns after other toasts. */
export function holdToast(text: string): () => void {
  const hold = { text };
  standing.push(hold);
  draw(text);
  return () => {
    standing = standing.filter((other) => other !== hold);
    if (!cancelHiding) draw(standing.at(-1)?.text);
  };
}
