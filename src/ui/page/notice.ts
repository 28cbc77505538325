// Notices that stand until what they tell of is over. They have a line of their own, so they cover nothing.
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
