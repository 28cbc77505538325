// Dialogs of the browser's own, over the page of the server. Each has the keyboard while it is open.
import { rememberCaret } from '../caret.ts';
import { isEditable } from '../edits.ts';
import { button, make } from '../elements.ts';
import type { Parts } from '../parts.ts';

export interface Layer {
  element: HTMLDialogElement;
  show(): void;
  close(): void;
}

export const isLayerOpen = () => document.querySelector('dialog:modal') !== null;

export function createLayer({ state }: Parts, properties: Partial<HTMLDialogElement>): Layer {
  const element = make('dialog', { tabIndex: -1, ...properties });
  let putCaretBack: (() => void) | undefined;

  /**
   * The field that had the focus gets it back, but no caret, and would take no letter. A rich one would begin at its
   * start.
   */
  function giveCaretBack(): void {
    const field = document.activeElement;
    const putBack = putCaretBack;
    putCaretBack = undefined;
    if (!putBack || isLayerOpen() || !isEditable(field)) return;
    state.isApplying = true;
    field.blur();
    field.focus({ preventScroll: true });
    putBack();
    state.isApplying = false;
  }

  /** Closes at once with all that belongs to it: the next letter may come before the browser tells of the end. */
  function close(): void {
    element.close();
    giveCaretBack();
  }

  element.addEventListener('close', giveCaretBack);
  document.body.append(element);
  return {
    element,
    close,
    show() {
      putCaretBack = rememberCaret(document.activeElement ?? document.body);
      element.showModal();
      // Otherwise somebody who is writing as it opens would press its first button with the next space.
      element.focus();
    },
  };
}

export interface Overlay {
  close(): void;
}

/**
 * Opens a dialog for something that the server waits with. It stays until that is over, or this tab has no control any
 * more.
 */
export function openOverlay(parts: Parts, title: string, content: Node[], cancel: () => void): Overlay {
  const { element, show, close } = createLayer(parts, { className: 'web-native-overlay', ariaLabel: title });
  const stop = button('Detener todo', () => parts.control.stopAll());
  let isOver = false;
  element.append(make('div', { className: 'web-native-dialog' }, ...content, stop));
  element.addEventListener('cancel', (event) => {
    event.preventDefault();
    cancel();
  });
  element.addEventListener('close', () => {
    // No browser keeps a dialog open against its user for long.
    if (!isOver) return show();
    element.remove();
    parts.tools.showDue();
  });
  parts.tools.giveWay();
  show();
  return {
    close() {
      isOver = true;
      close();
    },
  };
}
