// Dialogs of the browser's own, over the page of the server. Each has the keyboard while it is open.
import { rememberCaret } from '../caret.ts';
import { isEditable } from '../edits.ts';
import { button, make } from '../elements.ts';
import type { Parts } from '../parts.ts';

export interface Layer {
  element: HTMLDialogElement;
  show(): void;
}

export const isLayerOpen = () => document.querySelector('dialog:modal') !== null;

export function createLayer({ state }: Parts, properties: Partial<HTMLDialogElement>): Layer {
  const element = make('dialog', { tabIndex: -1, ...properties });
  let putCaretBack = () => {};
  // The field that had the focus gets it back, but no caret, and would take no letter. A rich one would begin at its
  // start.
  element.addEventListener('close', () => {
    const field = document.activeElement;
    if (isLayerOpen() || !isEditable(field)) return;
    state.isApplying = true;
    field.blur();
    field.focus({ preventScroll: true });
    putCaretBack();
    state.isApplying = false;
  });
  document.body.append(element);
  return {
    element,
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
  const { element, show } = createLayer(parts, { className: 'web-native-overlay', ariaLabel: title });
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
      element.close();
    },
  };
}
