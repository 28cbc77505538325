// Which element of the server's page an event is for.
import { elementOf } from '../elements.ts';
import type { InputData } from '../queue.ts';
import { NODE } from '../view.ts';

const MODIFIERS = ['ctrlKey', 'metaKey', 'shiftKey', 'altKey'];
const KEY_FIELDS = ['key', 'code', ...MODIFIERS, 'isComposing'];
const FIELDS = ['button', 'buttons', 'detail', 'clientX', 'clientY', ...MODIFIERS, 'pointerType'];

/** The element that an event is for. A rich field is one target, but for the pictures and files in it. */
export function targetOf(event: Event, host: Element): HTMLElement | undefined {
  const target = elementOf(event.target);
  if (!target || !host.contains(target)) return undefined;
  const editor = target.closest<HTMLElement>('[contenteditable="true"]');
  if (editor && host.contains(editor)) {
    const attachment = target.closest<HTMLElement>(`img[${NODE}], .kb-file[${NODE}]`);
    return attachment && editor.contains(attachment) ? attachment : editor;
  }
  return target.closest<HTMLElement>(`[${NODE}]`) ?? undefined;
}

/**
 * Whether the page shows an element. The board keeps its layout while it is hidden. Safari before 17.4 has no
 * `checkVisibility`, and other browsers know its options by other names.
 */
export const isShown = (element: Element) =>
  element.getClientRects().length > 0 && getComputedStyle(element).visibility === 'visible';

function pick(event: Event, names: readonly string[]): InputData {
  const data: InputData = {};
  for (const name of names) {
    const value: unknown = Reflect.get(event, name);
    if (['string', 'number', 'boolean'].includes(typeof value)) data[name] = value;
  }
  return data;
}

/** The id of a pointer. Some browsers count from a billion on, and the server takes no such number. */
export const pointerIdOf = (event: PointerEvent) => event.pointerId % 1_000_000;

/** What the server's page may need to know of a press. */
export function fieldsOf(event: Event): InputData {
  return { ...pick(event, FIELDS), ...(event instanceof PointerEvent && { pointerId: pointerIdOf(event) }) };
}

export const keyFieldsOf = (event: KeyboardEvent): InputData => pick(event, KEY_FIELDS);

/** Tells also where in the element a press happened: things stand at slightly different places there. */
export function placedFieldsOf(event: MouseEvent, element: Element): InputData {
  const { left, top } = element.getBoundingClientRect();
  return { ...fieldsOf(event), offsetX: event.clientX - left, offsetY: event.clientY - top };
}
