// Notices that stand until what they tell of is over. They have a line of their own, so they cover nothing.
import type { Clock } from '../../base/clock.ts';
import { canonicalProductText } from '../product-text.ts';
import { $, create, tellHeight } from './elements.ts';

let standing: HTMLElement[] = [];

/** Has the page begin below the notices. */
export const startNotices = () => tellHeight($('notices'), '--notices-height');

const draw = () => $('notices').replaceChildren(...standing);

/** Shows a trouble that lasts. It stays in view until the answer is called. */
export function holdNotice(text: string): () => void {
  const notice = create('p', {}, canonicalProductText(text));
  standing.push(notice);
  draw();
  return () => {
    standing = standing.filter((other) => other !== notice);
    draw();
  };
}

/**
 * Shows news that wait for the user, who may be asleep. Some time after his first sign of life they are read, and go. The
 * answer takes them away unread.
 */
export function holdNews(clock: Clock, text: string, readingTime: number, onRead: () => void): () => void {
  const hide = holdNotice(text);
  const listeners = new AbortController();
  let cancel = () => {};
  function noteSignOfLife(): void {
    listeners.abort();
    cancel = clock.after(readingTime, () => {
      hide();
      onRead();
    });
  }
  for (const type of ['pointerdown', 'keydown']) {
    document.addEventListener(type, noteSignOfLife, { capture: true, signal: listeners.signal });
  }
  return () => {
    listeners.abort();
    cancel();
    hide();
  };
}
