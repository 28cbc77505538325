// How far the user has scrolled, and how large his window is.
import { ANYWHERE, isEditable } from '../edits.ts';
import type { Parts } from '../parts.ts';
import { targetOf } from './target.ts';

const SIZE_PAUSE = 200;
/** After the last move, the finger may still be at it. */
const SCROLL_REST = 200;

export function forwardSizes(parts: Parts): void {
  const { state, host, queue, view } = parts;

  host.addEventListener(
    'scroll',
    (event) => {
      const element = targetOf(event, host);
      // A field scrolls with its caret.
      const move = element && !isEditable(element) ? view.scrolling.byUser(element) : undefined;
      // Without control the place stays the user's until he scrolls again.
      if (!element || !move || !state.isController) return;
      const { release, ...place } = move;
      const sent = queue.enqueue(element, 'scroll', place, ANYWHERE).catch(() => {});
      sent.then(() => setTimeout(release, SCROLL_REST));
    },
    true,
  );

  let timer: ReturnType<typeof setTimeout> | undefined;
  let width = window.innerWidth;
  window.addEventListener('resize', () => {
    // The keyboard of a phone comes and goes with every field.
    const isPhone = matchMedia('(pointer: coarse)').matches;
    if (isPhone && window.innerWidth === width && isEditable(document.activeElement)) return;
    width = window.innerWidth;
    clearTimeout(timer);
    timer = setTimeout(parts.connection.tellSize, SIZE_PAUSE);
  });
}
