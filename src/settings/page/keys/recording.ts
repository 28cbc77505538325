// The shortcuts tab: its three buttons, and the recording that each of them starts.
import { $, claimKeys, showToast } from '../../../ui/page/index.ts';
import { ACTIONS, type Action, isRecordable, shortcutOf, shortcutText, toAccelerator } from '../../shortcuts.ts';
import { outside } from '../outside.ts';
import { onMac, SHORTCUTS, saveShortcuts, shortcutState } from './state.ts';

const BUTTONS: Record<Action, string> = { newPanel: 'scNew', close: 'scClose', dictate: 'scDictate' };
const NOT_SAVED = 'No se pudo guardar el atajo: solo valdrá hasta que cierres la aplicación.';
const NOT_SAVED_MS = 5000;

function paintButtons(): void {
  for (const action of ACTIONS) {
    const button = $(BUTTONS[action]);
    const recording = action === shortcutState.recordingAction;
    button.textContent = recording ? '…' : shortcutText(SHORTCUTS[action], onMac());
    button.classList.toggle('recording', recording);
    button.ariaPressed = String(recording);
  }
}

/** The chat menu needs nothing: it reads the close shortcut each time it opens. */
export function refreshShortcutUI(): void {
  paintButtons();
  outside.api.setNewPanelAccel(toAccelerator(SHORTCUTS.newPanel));
}

function record(action: Action, event: KeyboardEvent): void {
  SHORTCUTS[action] = shortcutOf(event);
  shortcutState.recordingAction = null;
  if (!saveShortcuts()) showToast(NOT_SAVED, NOT_SAVED_MS);
  refreshShortcutUI();
}

function takeKey(event: KeyboardEvent): boolean {
  if (event.isComposing || outside.updates.holdsInput()) return false;
  // The Enter that pressed the button, or the key just recorded, is still held.
  if (event.repeat) return true;
  const action = shortcutState.recordingAction;
  if (!action) {
    claimKeys(undefined);
    return false;
  }
  // A shortcut cannot hold AltGr: what remained would be a key that typing needs.
  if (!isRecordable(event) || event.getModifierState('AltGraph')) return false;
  record(action, event);
  return true;
}

export function startRecording(): void {
  for (const action of ACTIONS) {
    $(BUTTONS[action]).addEventListener('click', () => {
      shortcutState.recordingAction = action;
      claimKeys(takeKey);
      paintButtons();
    });
  }
  paintButtons();
}
