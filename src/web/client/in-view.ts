// What the user has in view of something that scrolls, to find it again once that has changed.

interface Part {
  element: Element;
  /** How far below the upper edge it begins, in px. */
  top: number;
}

export interface InView {
  /** What begins the view, from the innermost element outwards: a change may have drawn the inner ones anew. */
  first: Part[];
  /** What stands below that. */
  next: Part | undefined;
}

const topOf = (element: Element) => element.getBoundingClientRect().top;

/** The first two of the elements in a box that reach below the edge. */
function partsBelow(box: Element, edge: number): Part[] {
  const parts: Part[] = [];
  for (const element of box.children) {
    const { top, bottom, height } = element.getBoundingClientRect();
    if (height > 0 && bottom > edge) parts.push({ element, top: top - edge });
    if (parts.length === 2) break;
  }
  return parts;
}

export function lookInto(scroller: Element): InView {
  const edge = topOf(scroller);
  const [outermost, next] = partsBelow(scroller, edge);
  const first: Part[] = [];
  for (let part = outermost; part; part = part.top < 0 ? partsBelow(part.element, edge)[0] : undefined) {
    first.unshift(part);
  }
  return { first, next };
}

/** How far what was in view has moved, in px. What has gone elsewhere by itself does not count. */
export function driftOf(scroller: Element, { first, next }: InView): number {
  const edge = topOf(scroller);
  const isThere = ({ element }: Part) => scroller.contains(element) && element.getBoundingClientRect().height > 0;
  const left = [first.find(isThere), next && isThere(next) ? next : undefined].filter((part) => part !== undefined);
  const drifts = left.map(({ element, top }) => topOf(element) - edge - top);
  return drifts.toSorted((one, other) => Math.abs(one) - Math.abs(other))[0] ?? 0;
}
