// Edits that reach a field only after the clipboard has answered, when the user may have typed on.

export type Field = HTMLInputElement | HTMLTextAreaElement;

type Span = [start: number, end: number];

/** A field as it was when the key was pressed. */
interface Mark {
  value: string;
  /** Absent in a field that does not tell its selection, as one for numbers. */
  range?: Span;
}

const TEXT_TYPES = ['text', 'search', 'url', 'tel', 'email', 'password', 'number'];
/** The most lines that can be undone. The editing command lays the field out for each, and more would stop the page. */
const UNDOABLE_LINES = 200;

export const isTextField = (target: EventTarget | null): target is Field =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && TEXT_TYPES.includes(target.type));

export function markOf({ value, selectionStart: start, selectionEnd: end }: Field): Mark {
  return { value, range: start === null || end === null ? undefined : [start, end] };
}

/** Writes as if typed, so that the field can undo it. That works only in the field that has the focus. */
function replace(field: Field, range: Span | undefined, text: string): void {
  if (field.readOnly || field.disabled) return;
  if (document.activeElement === field && text.split('\n').length <= UNDOABLE_LINES) {
    if (range) field.setSelectionRange(...range);
    else field.select();
    if (document.execCommand(text ? 'insertText' : 'delete', false, text)) return;
  }
  if (range) field.setRangeText(text, ...range, 'end');
  else field.value = text;
  field.dispatchEvent(new Event('input'));
}

export function removeMarked(field: Field, mark: Mark): void {
  if (field.value === mark.value) replace(field, mark.range, '');
}

/** Writes the copied text at the mark. What was typed since stays, after the text, and keeps the caret. */
export function writeAtMark(field: Field, mark: Mark, copied: string): void {
  const text =
    field instanceof HTMLInputElement
      ? copied
          .split(/[\r\n]/)
          .filter(Boolean)
          .join(' ')
      : copied;
  if (text === '') return;
  const now = markOf(field);
  if (now.value === mark.value) {
    replace(field, mark.range, text);
    return;
  }
  if (!mark.range || !now.range) return;
  const [start] = mark.range;
  const at = now.value.startsWith(mark.value.slice(0, start)) ? start : now.range[1];
  replace(field, [at, at], text);
  const shifted = (place: number) => (place < at ? place : place + field.value.length - now.value.length);
  field.setSelectionRange(shifted(now.range[0]), shifted(now.range[1]));
}
