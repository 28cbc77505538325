// How far the user has scrolled, and how large his window is.
import { isEditable } from '../edits.ts';
import type { Parts } from '../parts.ts';
import { ANYWHERE } from '../queue.ts';
import { targetOf } from './target.ts';

const SIZE_PAUSE = 200;
/** How long the view's place counts as the user's after the last move: the finger may still be at it. */
const SCROLL_REST = 200;

let size = { width: 0, height: 0 };

/** The room that the page has. The keyboard of a phone comes with every field and covers what the window keeps. */
export function windowSize(): { width: number; height: number } {
  const { innerWidth: width, innerHeight } = window;
  const isTouched = matchMedia('(pointer: coarse)').matches;
  const isCovered = isTouched && width === size.width && isEditable(document.activeElement);
  size = { width, height: isCovered ? Math.max(innerHeight, size.height) : innerHeight };
  return size;
}

export function forwardSizes(parts: Parts): void {
  const { host, queue, view } = parts;
  /** Where elements went while the server's window had another size, in which the same place is another one. */
  const waiting = new Map<Element, () => void>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  host.addEventListener(
    'scroll',
    (event) => {
      const element = targetOf(event, host);
      // A field scrolls with its caret.
      const move = element && !isEditable(element) ? view.scrolling.byUser(element) : undefined;
      if (!element || !move) return;
      const { release, ...place } = move;
      const send = () => {
        const sent = queue.enqueue(element, 'scroll', place, ANYWHERE).catch(() => {});
        sent.then(() => setTimeout(release, SCROLL_REST));
      };
      if (timer) waiting.set(element, send);
      else parts.connection.withControl(element, send);
    },
    true,
  );

  async function tellSize(): Promise<void> {
    const own = timer;
    await parts.connection.tellSize();
    if (timer !== own) return;
    timer = undefined;
    for (const [element, send] of waiting) parts.connection.withControl(element, send);
    waiting.clear();
  }

  window.addEventListener('resize', () => {
    view.scrolling.resize();
    clearTimeout(timer);
    timer = setTimeout(tellSize, SIZE_PAUSE);
  });
}
