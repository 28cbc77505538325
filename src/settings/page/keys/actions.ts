// What the three shortcuts do, and who comes first where one key has two meanings.

import { dictateIntoField } from '../../../chat/page/index.ts';
import { chatView, requestNewPanel, viewWithKeys } from '../../../conversations/page/index.ts';
import { onMac } from '../../../shell/page/index.ts';
import { isShown } from '../../../ui/page/index.ts';
import { ACTIONS, type Action, matchSc, SC_DEFAULTS, sameShortcut } from '../../shortcuts.ts';
import { outside } from '../outside.ts';
import { startRecording } from './recording.ts';
import { loadShortcuts, SHORTCUTS } from './state.ts';
import { isUndoKey, routeUndo, watchEdits } from './undo.ts';

const isChosen = (action: Action) => !sameShortcut(SHORTCUTS[action], SC_DEFAULTS[action], onMac());

/**
 * Whether the key is a shortcut that the user chose. One that was recorded is a place on the user's own keyboard,
 * whatever letter a French one has there.
 */
const isChosenKey = (action: Action, event: KeyboardEvent) =>
  isChosen(action) && matchSc(event, SHORTCUTS[action], onMac());

/**
 * Whether the key is a standard shortcut: the letter that the user reads, or its place on a keyboard without Latin
 * letters.
 */
function isStandardKey(action: Action, { key, code, metaKey, ctrlKey, altKey, shiftKey }: KeyboardEvent): boolean {
  const letter = /^[!-~]$/.test(key) ? `Key${key.toUpperCase()}` : code;
  const press = { code: letter, metaKey, ctrlKey, altKey, shiftKey };
  return !isChosen(action) && matchSc(press, SHORTCUTS[action], onMac());
}

const STEPS: Record<Action, () => void> = {
  newPanel: requestNewPanel,
  dictate: dictateIntoField,
  close: () => viewWithKeys()?.close?.(),
};

function run(action: Action, event: KeyboardEvent): void {
  event.preventDefault();
  // Held down, the close key would run through every agent of the workspace.
  if (event.repeat) return;
  STEPS[action]();
}

/**
 * Follows a shortcut that the user chose. It comes before whatever else its key means. That goes for the new panel too:
 * the menu knows keys by their character and not all of them, and would prefer its own earlier items.
 */
function takeChosenKey(event: KeyboardEvent): void {
  const action = ACTIONS.find((action) => isChosenKey(action, event));
  if (!action) return;
  event.stopImmediatePropagation();
  run(action, event);
}

/**
 * Follows the standard shortcuts. That of a new panel is the menu's, but for a browser's, which never reaches the menu.
 */
function takeStandardKey(event: KeyboardEvent): void {
  if (isUndoKey(event)) routeUndo(event);
  else if (outside.api.webMode && isStandardKey('newPanel', event) && isShown(chatView())) run('newPanel', event);
  else if (isStandardKey('dictate', event)) run('dictate', event);
  else if (isStandardKey('close', event) && isShown(chatView())) run('close', event);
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
