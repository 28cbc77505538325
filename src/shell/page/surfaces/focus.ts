import { attempt } from '../../../base/answer.ts';
import { intercept } from './elements.ts';

/** Answers what gives back caret and selection. After a modal dialog, the browser gives back the focus alone. */
export function keepSelection(): () => void {
  const field = document.activeElement;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    const { selectionStart, selectionEnd, selectionDirection } = field;
    return () => field.setSelectionRange(selectionStart, selectionEnd, selectionDirection ?? undefined);
  }
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = getSelection() ?? {};
  return () =>
    anchorNode && focusNode && getSelection()?.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
}

/** The page's focus, lent to the menus so that a screen reader follows the keys. The page hears nothing of it. */
export interface LentFocus {
  moveTo(element: HTMLElement): void;
  giveBack(): void;
}

export function lendFocus(host: HTMLElement): LentFocus {
  let restore: (() => void) | undefined;
  let moving = false;
  intercept(['focus', 'blur', 'focusin', 'focusout'], (event) => moving && event.stopImmediatePropagation());

  function quietly(move: () => void): void {
    moving = true;
    attempt(move);
    moving = false;
  }

  function remember(): () => void {
    const owner = document.activeElement as HTMLElement | null;
    const restoreSelection = keepSelection();
    return () => {
      (document.activeElement as HTMLElement | null)?.blur();
      owner?.focus({ preventScroll: true });
      restoreSelection();
    };
  }

  return {
    moveTo(element) {
      restore ??= remember();
      quietly(() => element.focus({ preventScroll: true }));
    },
    giveBack() {
      const isStillLent = document.activeElement === host || document.activeElement === document.body;
      if (restore && isStillLent) quietly(restore);
      restore = undefined;
    },
  };
}
