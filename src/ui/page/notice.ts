// Notices that stand until what they tell of is over. They have a line of their own, so they cover nothing.
import { canonicalProductText } from '../product-text.ts';
import { $, create } from './elements.ts';

let standing: HTMLElement[] = [];

/** The page begins below them, whatever width and so whatever lines they get. */
export function startNotices(): void {
  const place = $('notices');
  new ResizeObserver(() => {
    document.documentElement.style.setProperty('--notices-height', `${place.offsetHeight}px`);
  }).observe(place, { box: 'border-box' });
}

const draw = () => $('notices').replaceChildren(...standing);

/** For a trouble that lasts. It stays in view until the answer is called. */
export function holdNotice(text: string): () => void {
  const notice = create('p', {}, canonicalProductText(text));
  standing.push(notice);
  draw();
  return () => {
    standing = standing.filter((other) => other !== notice);
    draw();
  };
}
