const ANSWER = '.kb-card-resp';

/** Where the focus came to an answer by the keyboard. A press gives the focus too, and is no reading. */
let focusedByKey: Element | null = null;

export function noteAnswerFocus({ target }: FocusEvent): void {
  focusedByKey =
    target instanceof Element && target.closest(ANSWER) && target.matches(':focus-visible') ? target : null;
}

export function forgetAnswerFocus(): void {
  focusedByKey = null;
}

function selectionTouchesAnswer(): boolean {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || !selection.toString()) return false;
  return [...document.querySelectorAll(ANSWER)].some((answer) => selection.containsNode(answer, true));
}

/** The user reads an answer, so keys such as Delete and Ctrl+C are not for the board. */
export const kbEnRespuesta = (): boolean =>
  Boolean(focusedByKey && focusedByKey === document.activeElement) || selectionTouchesAnswer();

/** Text of an answer that was left marked would make the board take the next keys for reading. */
export function kbSueltaTextoDeRespuesta(): void {
  if (selectionTouchesAnswer()) getSelection()?.removeAllRanges();
}
