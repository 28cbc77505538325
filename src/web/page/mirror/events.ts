// An event of the browser's as one of this page.
import type { WebCommand } from '../../records.ts';

/**
 * Cancelable, because dispatch reads a prevented event from what dispatchEvent returns and then
 * skips the default action.
 */
const SHARED: EventInit = { bubbles: true, cancelable: true, composed: true };

export interface Place {
  clientX: number;
  clientY: number;
}

type Input = Pick<WebCommand, 'event' | 'data'>;

/** Makes the event. `transfer`: what the drag under way carries. */
export function eventOf({ event, data }: Input, place?: Place, transfer?: DataTransfer): Event {
  const { clipboardText = '', composition = '', ...fields } = data;
  // Later spreads win: with clientX 40 in the data and 55 in the place, the event says 55. Without
  // a place, the browser's own numbers stay.
  const init = { ...SHARED, ...fields, ...place, view: window };
  if (event.startsWith('key')) return new KeyboardEvent(event, init);
  if (event.startsWith('pointer')) return new PointerEvent(event, init);
  if (event.startsWith('mouse') || event.endsWith('click') || event === 'contextmenu')
    return new MouseEvent(event, init);
  // During a drag this is the one object that gestures holds, so what the page stores at dragstart
  // can be read at the drop.
  if (event.startsWith('drag') || event === 'drop') return new DragEvent(event, { ...init, dataTransfer: transfer });
  if (event.startsWith('composition')) return new CompositionEvent(event, { ...init, data: String(composition) });
  if (event === 'paste' || event === 'copy' || event === 'cut') {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', String(clipboardText));
    return new ClipboardEvent(event, { ...SHARED, clipboardData });
  }
  // What is left, such as input, change and scroll, carries none of the data's fields.
  return new Event(event, SHARED);
}

/** Tells of a focus that moves where the browser tells nobody. */
export function tellFocus(element: Element, event: 'focusin' | 'focusout'): void {
  // Unlike focusin and focusout, this one does not bubble, so only listeners on the element itself
  // or capturing ones hear it.
  element.dispatchEvent(new FocusEvent(event === 'focusin' ? 'focus' : 'blur', { composed: true }));
  element.dispatchEvent(new FocusEvent(event, { bubbles: true, composed: true }));
}
