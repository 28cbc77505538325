// Who gets the undo key: a field, the settings, the board, a closed chat or the look.
import { runUndo } from '../../../conversations/page/index.ts';
import { isPressed } from '../../../shell/accelerator.ts';
import { isModalOpen } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { isSettingsOpen, redoLook, revertAppearanceDraft, undoLook } from '../window/index.ts';

let lastEdited: EventTarget | null = null;

export function watchEdits(): void {
  document.addEventListener('input', ({ target }) => {
    lastEdited = target;
  });
}

export function isUndoKey(event: KeyboardEvent): boolean {
  const { ctrlKey: control, metaKey: meta, shiftKey: shift } = event;
  return (control || meta) && isPressed({ control, meta, shift, alt: false, key: 'z' }, event);
}

/** An empty field does not count, so that a chat can be reopened right after it was closed. */
function hasOwnUndo(focus: Element | null): boolean {
  if (focus instanceof HTMLTextAreaElement) return focus.value !== '';
  if (focus instanceof HTMLInputElement) return ['text', 'search', 'number'].includes(focus.type) && focus.value !== '';
  return focus instanceof HTMLElement && focus.isContentEditable;
}

/** The browser keeps one history for all fields: from any other than the last edited, it would change that one. */
const canBringTextBack = (redo: boolean) =>
  document.activeElement === lastEdited && document.queryCommandEnabled(redo ? 'redo' : 'undo');

export function routeUndo(event: KeyboardEvent): void {
  const { board } = outside;
  const redo = event.shiftKey;
  const inSettings = isSettingsOpen();
  // A key that is held down to undo typing must stop when the field is empty.
  if (event.repeat || (!inSettings && hasOwnUndo(document.activeElement))) return;
  if (inSettings) {
    if (!redo) revertAppearanceDraft();
  } else if (board.isShown() || board.isEditorOpen()) {
    if (!redo) board.undo();
  } else if (redo || isModalOpen() || !runUndo()) {
    if (canBringTextBack(redo)) return;
    if (!isModalOpen()) (redo ? redoLook : undoLook)();
  }
  event.preventDefault();
}
