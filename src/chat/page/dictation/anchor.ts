// The place in a field where dictated text goes. All around it belongs to the user and is never rewritten.
import { isPlainField, type PlainField } from './target.ts';

export interface Anchor {
  /** The character that stands before it, if any. */
  readonly before: string;
  /** False once a script has changed the field without an input event. */
  holds(): boolean;
  /** Replaces what was written here before, and leaves the caret after it. */
  write(text: string): void;
}

function plainAnchor(field: PlainField): Anchor {
  let known = field.value;
  const caret = field.selectionEnd ?? known.length;
  const dictLeft = known.slice(0, caret);
  const dictRight = known.slice(caret);
  return {
    before: dictLeft.slice(-1),
    holds: () => field.value === known,
    write(text) {
      field.value = dictLeft + text + dictRight;
      known = field.value;
      const end = dictLeft.length + text.length;
      // An e-mail field has no caret to set, and throws.
      if (field.selectionEnd !== null) field.setSelectionRange(end, end);
      // The browser follows only a caret that the user moved.
      if (!dictRight) requestAnimationFrame(() => field.scrollTo(field.scrollWidth, field.scrollHeight));
    },
  };
}

/** The field from its start to the end of the selection. All of it when the selection lies elsewhere. */
function upToCaret(field: HTMLElement): Range {
  const range = document.createRange();
  range.selectNodeContents(field);
  const selection = getSelection();
  const selected = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  if (selected && field.contains(selected.commonAncestorContainer)) {
    range.setEnd(selected.endContainer, selected.endOffset);
  }
  return range;
}

const BEGINS_LINE = 'br, div, p, li, td, th, h1, h2, h3, h4, blockquote, pre';

/** The character before the caret on its own line: the text of a range runs on from one line to the next. */
function characterBefore(field: HTMLElement): string {
  const range = upToCaret(field);
  const line = [...field.querySelectorAll(BEGINS_LINE)].findLast((element) => range.intersectsNode(element));
  if (line?.contains(range.endContainer)) range.setStart(line, 0);
  else if (line) range.setStartAfter(line);
  return String(range).slice(-1);
}

function richAnchor(field: HTMLElement): Anchor {
  let dictNodo: Text | undefined;
  let known = '';
  return {
    before: characterBefore(field),
    holds: () => !dictNodo || (field.contains(dictNodo) && dictNodo.data === known),
    write(text) {
      if (!dictNodo) {
        dictNodo = new Text();
        const place = upToCaret(field);
        place.collapse(false);
        place.insertNode(dictNodo);
      }
      known = text;
      dictNodo.data = text;
      // A caret set here would take the focus from wherever the user went.
      if (document.activeElement === field) getSelection()?.collapse(dictNodo, text.length);
    },
  };
}

export const anchorAtCaret = (field: HTMLElement): Anchor =>
  isPlainField(field) ? plainAnchor(field) : richAnchor(field);
