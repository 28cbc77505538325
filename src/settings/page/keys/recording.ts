// The shortcuts tab: its three buttons, and the recording that each of them starts.
import { onMac } from '../../../shell/page/index.ts';
import { $, claimKeys, showSentence, showToast } from '../../../ui/page/index.ts';
import {
  ACTIONS,
  type Action,
  isBareKey,
  isRecordable,
  shortcutOf,
  shortcutText,
  toAccelerator,
} from '../../shortcuts.ts';
import { BUTTONS, objectionTo } from '../../taken-keys.ts';
import { outside } from '../outside.ts';
import { SHORTCUTS, saveShortcuts, shortcutState } from './state.ts';

const NOT_SAVED = 'No se pudo guardar el atajo: solo valdrá hasta que cierres la aplicación.';
const NOTICE_MS = 8000;

const leaves = (event: KeyboardEvent) => /^(Escape|Tab)$/.test(event.key) && isBareKey(shortcutOf(event));

function paintButtons(): void {
  for (const action of ACTIONS) {
    const button = $(BUTTONS[action]);
    const recording = action === shortcutState.recordingAction;
    button.textContent = recording ? '…' : shortcutText(SHORTCUTS[action], onMac());
    button.classList.toggle('recording', recording);
    button.ariaPressed = String(recording);
  }
}

/**
 * Shows the shortcuts on their buttons and in the menu bar. The chat menu needs nothing: it reads the close shortcut
 * each time it opens.
 */
export function refreshShortcutUI(): void {
  paintButtons();
  outside.api.setNewPanelAccel(toAccelerator(SHORTCUTS.newPanel));
}

/** Records the shortcut. After one that the action cannot have, it waits for another. */
function record(action: Action, event: KeyboardEvent): void {
  const shortcut = shortcutOf(event);
  const objection = objectionTo(shortcut, action, SHORTCUTS, onMac(), event.key);
  if (objection) {
    showSentence(`${objection}. Prueba con otra combinación.`);
    return;
  }
  SHORTCUTS[action] = shortcut;
  shortcutState.recordingAction = null;
  if (!saveShortcuts()) showToast(NOT_SAVED, NOTICE_MS);
  refreshShortcutUI();
}

/** Whether the key that is down may still be the Enter that pressed the button, or the one that was just recorded. */
let isHeld = false;

function takeKey(event: KeyboardEvent): boolean {
  if (event.isComposing || outside.updates.holdsInput()) return false;
  if (event.repeat) return isHeld;
  const action = shortcutState.recordingAction;
  // Escape and Tab leave. And a shortcut cannot hold AltGr: what remained would be a key for typing.
  const isOffered = action && isRecordable(event) && !leaves(event) && !event.getModifierState('AltGraph');
  isHeld = Boolean(action);
  if (!isOffered) return false;
  record(action, event);
  return true;
}

function endRecording(): void {
  shortcutState.recordingAction = null;
  paintButtons();
}

export function startRecording(): void {
  for (const action of ACTIONS) {
    const button = $(BUTTONS[action]);
    button.addEventListener('click', () => {
      claimKeys(button, takeKey, endRecording);
      shortcutState.recordingAction = action;
      isHeld = true;
      paintButtons();
    });
  }
  paintButtons();
}
