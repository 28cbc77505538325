import { edgePull } from '../../../operations/place.ts';
import type { Point } from './press.ts';

/** Scrolls what lies under the pointer while that is near an edge. Answers whether there was a way to go. */
export function scrollNearEdge(area: HTMLElement, { x, y }: Point): boolean {
  const { left, right, top, bottom } = area.getBoundingClientRect();
  if (x < left || x > right || y < top || y > bottom) return false;
  const by = { left: edgePull(x, left, right), top: edgePull(y, top, bottom) };
  if (by.left === 0 && by.top === 0) return false;
  const before = [area.scrollLeft, area.scrollTop];
  area.scrollBy({ ...by, behavior: 'instant' });
  return area.scrollLeft !== before[0] || area.scrollTop !== before[1];
}
