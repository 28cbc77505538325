const ANSWER = '.kb-card-resp';

let isLastAPress = false;

/** A key or a press, before it has done anything. */
export function noteInput({ type }: Event): void {
  isLastAPress = type === 'pointerdown';
}

/** Where the focus came by the keyboard. After a press it marks nothing, also where it goes when a card is gone. */
let focusedByKey: Element | null = null;

export function noteFocus({ target }: FocusEvent): void {
  focusedByKey = target instanceof Element && !isLastAPress ? target : null;
}

export function forgetFocus(): void {
  focusedByKey = null;
}

export const isFocusedByKey = (element: Element | undefined): boolean =>
  element === focusedByKey && element === document.activeElement;

function selectionTouchesAnswer(): boolean {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || !selection.toString()) return false;
  return [...document.querySelectorAll(ANSWER)].some((answer) => selection.containsNode(answer, true));
}

/** The user reads an answer, so keys such as Delete and Ctrl+C are not for the board. */
export const kbEnRespuesta = (): boolean =>
  Boolean(focusedByKey?.closest(ANSWER) && isFocusedByKey(focusedByKey)) || selectionTouchesAnswer();

/** Text of an answer that was left marked would make the board take the next keys for reading. */
export function kbSueltaTextoDeRespuesta(): void {
  if (selectionTouchesAnswer()) getSelection()?.removeAllRanges();
}
