// What the three shortcuts do, and who comes first where one key has two meanings.
import { chatView, dictateIntoField } from '../../../chat/page/index.ts';
import { chatState, requestClose, requestNewPanel } from '../../../conversations/page/index.ts';
import { isModalOpen, isPopupOpen, isShown } from '../../../ui/page/index.ts';
import { ACTIONS, type Action, isBareKey, matchSc, SC_DEFAULTS, sameShortcut } from '../../shortcuts.ts';
import { outside } from '../outside.ts';
import { startRecording } from './recording.ts';
import { loadShortcuts, onMac, SHORTCUTS } from './state.ts';
import { isUndoKey, routeUndo, watchEdits } from './undo.ts';

const chatsShown = () => isShown(chatView()) && !outside.board.isEditorOpen();

const chatsInFront = () => chatsShown() && !isModalOpen();

const isPressed = (action: Action, event: KeyboardEvent) => matchSc(event, SHORTCUTS[action], onMac());

const isChosen = (action: Action) => !sameShortcut(SHORTCUTS[action], SC_DEFAULTS[action], onMac());

function run(action: Action, event: KeyboardEvent): void {
  event.preventDefault();
  // Held down, the close key would run through every agent of the workspace.
  if (event.repeat) return;
  if (action === 'newPanel') requestNewPanel();
  else if (action === 'dictate') dictateIntoField();
  else if (chatsInFront() && chatState.activePanel) void requestClose(chatState.activePanel);
}

/**
 * A shortcut that the user chose comes before whatever else its key means. That goes for the new panel too: the menu
 * knows keys by their character and not all of them, and would prefer its own earlier items.
 */
function takeChosenKey(event: KeyboardEvent): void {
  const action = ACTIONS.find((action) => isPressed(action, event) && isChosen(action));
  if (!action || (isBareKey(SHORTCUTS[action]) && (!chatsInFront() || isPopupOpen()))) return;
  event.stopImmediatePropagation();
  run(action, event);
}

/** The standard key of a new panel is the menu's. */
function takeStandardKey(event: KeyboardEvent): void {
  const isStandard = (action: Action) => isPressed(action, event) && !isChosen(action);
  // Undo first: a shortcut names a key by its place, and a French keyboard has its Z in the place of W.
  if (isUndoKey(event)) routeUndo(event);
  else if (isStandard('dictate')) run('dictate', event);
  else if (isStandard('close') && chatsShown()) run('close', event);
}

export function startKeys(): void {
  loadShortcuts();
  startRecording();
  watchEdits();
  const isFree = (event: KeyboardEvent) =>
    !event.defaultPrevented && !event.isComposing && !outside.updates.holdsInput();
  document.addEventListener('keydown', (event) => isFree(event) && takeChosenKey(event), true);
  document.addEventListener('keydown', (event) => isFree(event) && takeStandardKey(event));
}
