// What has changed in the page since it was captured last, as far as the browser tells of it.
import { ACTION_KEY } from './identity.ts';

/** How many changes are noted: more than there are between two captures. While nobody looks, they must not pile up. */
const MARKED_MAX = 5000;

/**
 * How much of an element has changed: it with all that is in it, itself and the list of its children, or only something
 * further down.
 */
export type Extent = 'all' | 'own' | 'inside';

/** Follows what changes in the page. `onChange` hears of each batch that the browser tells. */
export function followChanges(onChange: () => void) {
  const marked: Record<Extent, Set<Element>> = { all: new Set(), own: new Set(), inside: new Set() };
  let isFull = true;

  function forget(): void {
    for (const elements of Object.values(marked)) elements.clear();
  }

  function mark(element: Element, extent: Extent): void {
    if (isFull) return;
    marked[extent].add(element);
    const { inside } = marked;
    for (let at: Element | null = element; at && !inside.has(at); at = at.parentElement) inside.add(at);
  }

  function note({ type, target, attributeName, addedNodes }: MutationRecord): void {
    const element = target instanceof Element ? target : target.parentElement;
    if (!element) {
      isFull = true;
    } else if (type === 'attributes' && (attributeName === ACTION_KEY || attributeName === 'contenteditable')) {
      mark(element, 'all');
      if (element.contains(document.body)) isFull = true;
    } else {
      mark(element, 'own');
      for (const added of addedNodes) if (added instanceof Element) mark(added, 'all');
    }
  }

  function take(changes: MutationRecord[]): void {
    if (changes.length === 0) return;
    onChange();
    if (isFull) return;
    changes.forEach(note);
    if (marked.inside.size > MARKED_MAX) isFull = true;
    if (isFull) forget();
  }

  const observer = new MutationObserver(take);
  observer.observe(document.documentElement, {
    subtree: true,
    childList: true,
    attributes: true,
    characterData: true,
  });
  window.addEventListener('resize', () => {
    isFull = true;
  });

  return {
    mark,

    /** Takes what the browser has not told yet. */
    catchUp: () => take(observer.takeRecords()),

    extentOf(element: Element): Extent | undefined {
      if (isFull || marked.all.has(element)) return 'all';
      if (marked.own.has(element)) return 'own';
      return marked.inside.has(element) ? 'inside' : undefined;
    },

    /** Begins anew: everything up to now is captured, or else all of the page has to be captured next. */
    settle(isCaptured: boolean): void {
      isFull = !isCaptured;
      forget();
    },
  };
}
