// What the user types arrives as a field's whole text, of which the browser here knows nothing. So it would never tell
// the page that the text is meant to stay, as it does when a user presses Enter in a field or leaves it.
import { isPassword } from './capture.ts';

type TextField = HTMLInputElement | HTMLTextAreaElement;

const isTextField = (element: unknown): element is TextField =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;

export function followTyping() {
  /** What stood in each field before the user began to change it. */
  const before = new WeakMap<TextField, string>();
  /** The field that the user was in last, with the text that he typed there. A key or a click may send it away. */
  let last: { field: TextField; text?: string } | undefined;

  /** Tells the page of a changed text: the user has done with the field. */
  function settle(field: unknown): void {
    if (!isTextField(field)) return;
    const text = before.get(field);
    before.delete(field);
    if (text !== undefined && text !== field.value) field.dispatchEvent(new Event('change', { bubbles: true }));
  }

  // The event is heard on its way down, so that this comes before what the page does about it.
  document.addEventListener('blur', ({ target }) => settle(target), true);

  return {
    settle,

    put(field: Element, text: string): void {
      const { value } = field as TextField;
      if (isTextField(field) && !before.has(field)) before.set(field, value);
      if (value !== text) (field as TextField).value = text;
      last = isTextField(field) ? { field, text: field.value } : undefined;
    },

    /** Forgets what stood in the field: the page tells of the change itself. */
    forget: (field: Element): void => void before.delete(field as TextField),

    /** Notes a field that the user has come to. His view may be older than what stands there now. */
    meet(element: Element): void {
      if (isTextField(element) && element !== last?.field) last = { field: element };
    },

    /**
     * What the page has made of the text that was typed last, or what stands where the user has come to since: that once,
     * for it may be long. Of a password, at most that it is gone.
     */
    edited(): { field: TextField; value: string } | undefined {
      if (!last?.field.isConnected) return undefined;
      const { field, text } = last;
      const { value } = field;
      last.text ??= value;
      return value === text || (value !== '' && isPassword(field)) ? undefined : { field, value };
    },
  };
}

export type Typing = ReturnType<typeof followTyping>;
