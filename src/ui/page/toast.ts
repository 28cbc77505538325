import { type Cancel, type Clock, systemClock } from '../../base/clock.ts';
import { canonicalProductText } from '../product-text.ts';
import { $, create, setShown } from './elements.ts';

const SHOWN_MS = 1600;
const LETTER_MS = 50;

// The stored state is settled before any feature starts, and may already have something to say.
let clock: Clock = systemClock;
let cancelHiding: Cancel | undefined;
/** The latest is the one shown. */
let standing: { text: string }[] = [];

export function startToast(pageClock: Clock): void {
  clock = pageClock;
}

/** No text hides the toast. */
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

/** For what comes while the user looks elsewhere, or is more than a few words: it stays until he can have read it. */
export const showSentence = (text: string) => showToast(text, SHOWN_MS + text.length * LETTER_MS);

/** For a screen reader alone, once it is silent. */
export const say = (text: string) => $('spoken').replaceChildren(create('p', {}, text));

/** For work that goes on behind the user's: the text stays, and returns after other toasts, until the answer is called. */
export function holdToast(text: string): () => void {
  const hold = { text };
  standing.push(hold);
  draw(text);
  return () => {
    standing = standing.filter((other) => other !== hold);
    if (!cancelHiding) draw(standing.at(-1)?.text);
  };
}
