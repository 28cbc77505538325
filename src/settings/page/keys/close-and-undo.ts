import { chatView } from '../../../chat/page/index.ts';
import { chatState, requestClose, runUndo } from '../../../conversations/page/index.ts';
import { isPressed } from '../../../shell/accelerator.ts';
import { isModalOpen, isShown } from '../../../ui/page/index.ts';
import { asPressedOn, matchSc, toAccelerator } from '../../shortcuts.ts';
import { outside } from '../outside.ts';
import { isSettingsOpen, redoLook, revertAppearanceDraft, undoLook } from '../window/index.ts';

const onMac = () => navigator.platform.startsWith('Mac');

export const closeShortcutText = () => toAccelerator(asPressedOn(onMac(), { meta: true, code: 'KeyW' }));

function closeActivePanel(event: KeyboardEvent): void {
  if (!isShown(chatView()) || outside.board.isEditorOpen()) return;
  event.preventDefault();
  // Held down, the key would run through every agent of the workspace.
  if (event.repeat || isModalOpen() || isSettingsOpen()) return;
  if (chatState.activePanel) void requestClose(chatState.activePanel);
}

function isUndoKey(event: KeyboardEvent): boolean {
  const { ctrlKey: control, metaKey: meta, shiftKey: shift } = event;
  return (control || meta) && isPressed({ control, meta, shift, alt: false, key: 'z' }, event);
}

/** An empty field does not count, so that a chat can be reopened right after it was closed. */
function hasOwnUndo(focus: Element | null): boolean {
  if (focus instanceof HTMLTextAreaElement) return focus.value !== '';
  if (focus instanceof HTMLInputElement) return ['text', 'search', 'number'].includes(focus.type) && focus.value !== '';
  return focus instanceof HTMLElement && focus.isContentEditable;
}

function routeUndo(event: KeyboardEvent): void {
  const { board } = outside;
  const inSettings = isSettingsOpen();
  // A key that is held down to undo typing must stop when the field is empty.
  if (event.repeat || (!inSettings && hasOwnUndo(document.activeElement))) return;
  if (inSettings) {
    event.preventDefault();
    revertAppearanceDraft();
  } else if (board.isShown() || board.isEditorOpen()) {
    event.preventDefault();
    if (!event.shiftKey) board.undo();
  } else if (!isModalOpen()) {
    // Unless a step is undone, the key stays the field's too: it brings back a text that was just deleted.
    if (event.shiftKey) redoLook();
    else if (runUndo()) event.preventDefault();
    else undoLook();
  }
}

export function startKeys(): void {
  document.addEventListener('keydown', (event) => {
    if (event.isComposing || outside.updates.holdsInput()) return;
    // Undo first: a shortcut names a key by its place, and a French keyboard has its Z in the place of W.
    if (isUndoKey(event)) routeUndo(event);
    else if (matchSc(event, { meta: true, code: 'KeyW' }, onMac())) closeActivePanel(event);
  });
}
