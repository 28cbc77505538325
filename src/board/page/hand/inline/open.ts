// The title that is being typed on the board: a card's or a column's. There is one at a time, and a repaint leaves it as
// it is.
import { attempt } from '../../../../base/answer.ts';
import { outside, session } from '../../outside.ts';
import { renderKanban } from '../../view/paint.ts';
import { expectKeys } from './lost-keys.ts';

interface Title {
  /** The card, or the head of the column. While it is marked, a repaint brings no title back into it. */
  home: Element;
  /** What the fields take the place of. */
  title: Element;
  fields: HTMLElement[];
  /** What was typed so far. */
  text(): string;
  /** Puts the text into the document, which is saved next. */
  keep(text: string): void;
  /** Whether the board that is shown has the card or the column. */
  isOnBoard(): boolean;
}

interface Edit {
  _kbInlineCommit(isLast: boolean): void;
  isOnBoard(): boolean;
  /** Takes the fields away. The next repaint brings the title back. */
  close(): void;
}

let open: Edit | undefined;

/**
 * Puts what was typed so far into the document, and the user types on. It runs before the board is painted or saved,
 * and before the page goes. Only a title whose card or column has gone comes to its end.
 */
export function commitInlineEdits(): void {
  if (!open) return;
  const { _kbInlineCommit, isOnBoard, close } = open;
  attempt(() => _kbInlineCommit(false));
  if (isOnBoard()) return;
  close();
  expectKeys();
}

export function endInlineEdit(): void {
  if (!open) return;
  const { _kbInlineCommit, close } = open;
  attempt(() => _kbInlineCommit(true));
  close();
  renderKanban();
}

/**
 * Makes the function that keeps what was typed. Where nothing was, another device may have changed the title. In the
 * end, what the user sees in the field is what stays.
 */
function committing({ text, keep }: Title): Edit['_kbInlineCommit'] {
  let kept = text();
  let isTyped = false;
  return (isLast) => {
    const typed = text();
    const isNew = typed !== kept;
    isTyped ||= isNew;
    kept = typed;
    if (!(isLast ? isTyped : isNew)) return;
    keep(typed);
    if (isLast) session.saveKanban();
    else session.saveKanbanTyping();
  };
}

/** Puts fields in the place of a title. The typing ends by itself when the focus leaves the fields. */
export function openTitle(shown: Title): void {
  const { home, title, fields, isOnBoard } = shown;
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  const edit: Edit = {
    _kbInlineCommit: committing(shown),
    isOnBoard,
    close() {
      open = undefined;
      listeners.abort();
      home.classList.remove('kb-editing');
      for (const field of fields) field.remove();
    },
  };
  open = edit;
  home.classList.add('kb-editing');
  title.replaceWith(...fields);

  let isPressed = false;
  function leave(): void {
    if (open !== edit) return;
    const hasFocus = fields.some((field) => field.contains(document.activeElement));
    // What the user presses must not move away under the pointer.
    if (hasFocus || isPressed) attempt(() => edit._kbInlineCommit(true));
    else endInlineEdit();
  }
  // A moment later the focus may be in the other field, or back.
  const leaveSoon = () => outside.clock.after(0, leave);
  for (const field of fields) field.addEventListener('focusout', leaveSoon);
  for (const type of ['pointerdown', 'pointerup', 'pointercancel']) {
    addEventListener(
      type,
      () => {
        isPressed = type === 'pointerdown';
        if (!isPressed) leaveSoon();
      },
      options,
    );
  }
}
