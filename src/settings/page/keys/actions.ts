// What the three shortcuts do, and who comes first where one key has two meanings.

import { chatView, dictateIntoField } from '../../../chat/page/index.ts';
import { type ChatPanel, chatState, requestClose, requestNewPanel } from '../../../conversations/page/index.ts';
import { onMac } from '../../../shell/page/index.ts';
import { isModalOpen, isPopupOpen, isShown } from '../../../ui/page/index.ts';
import { ACTIONS, type Action, isBareKey, matchSc, SC_DEFAULTS, sameShortcut, shortcutText } from '../../shortcuts.ts';
import { outside } from '../outside.ts';
import { explainShortcut, startRecording } from './recording.ts';
import { loadShortcuts, SHORTCUTS } from './state.ts';
import { isUndoKey, routeUndo, watchEdits } from './undo.ts';

const chatsShown = () => isShown(chatView()) && !outside.board.isEditorOpen();

const chatsInFront = () => chatsShown() && !isModalOpen();

const isPressed = (action: Action, event: KeyboardEvent) => matchSc(event, SHORTCUTS[action], onMac());

const isChosen = (action: Action) => !sameShortcut(SHORTCUTS[action], SC_DEFAULTS[action], onMac());

function close(panel: ChatPanel): void {
  if (isBareKey(SHORTCUTS.close)) {
    const undo = shortcutText({ meta: true, code: 'KeyZ' }, onMac());
    explainShortcut('close', `${undo} en un campo vacío recupera el chat cerrado.`);
  }
  void requestClose(panel);
}

function run(action: Action, event: KeyboardEvent): void {
  event.preventDefault();
  // Held down, the close key would run through every agent of the workspace.
  if (event.repeat) return;
  if (action === 'newPanel') requestNewPanel();
  else if (action === 'dictate') dictateIntoField();
  else if (chatsInFront() && chatState.activePanel) close(chatState.activePanel);
}

/** A close ends the chat's agent, so a bare key never closes in the middle of a name or a draft. */
const isWriting = ({ target, key }: KeyboardEvent) =>
  target instanceof HTMLInputElement ||
  (target instanceof HTMLTextAreaElement && target.value !== '' && key !== 'Escape');

function keepsItsMeaning(action: Action, event: KeyboardEvent): boolean {
  return isBareKey(SHORTCUTS[action]) && (!chatsInFront() || isPopupOpen() || (action === 'close' && isWriting(event)));
}

/**
 * A shortcut that the user chose comes before whatever else its key means. That goes for the new panel too: the menu
 * knows keys by their character and not all of them, and would prefer its own earlier items.
 */
function takeChosenKey(event: KeyboardEvent): void {
  const action = ACTIONS.find((action) => isPressed(action, event) && isChosen(action));
  if (!action || keepsItsMeaning(action, event)) return;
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
