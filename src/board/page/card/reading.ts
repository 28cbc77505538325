const ANSWER = '.kb-card-resp';

let isLastAPress = false;

/** Hears a key or a press, before it has done anything. */
export function noteInput({ type }: Event): void {
  isLastAPress = type === 'pointerdown';
}

/**
 * What has the focus because of a key. After a press that is nothing, also when a card is gone and the focus moves on.
 */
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

/** Whether the user reads an answer. Then keys such as Delete and Ctrl+C are not for the board. */
export const kbEnRespuesta = (): boolean =>
  Boolean(focusedByKey?.closest(ANSWER) && isFocusedByKey(focusedByKey)) || selectionTouchesAnswer();

/** Unmarks the text of an answer. Left marked, it would make the board take the next keys for reading. */
export function kbSueltaTextoDeRespuesta(): void {
  if (selectionTouchesAnswer()) getSelection()?.removeAllRanges();
}
