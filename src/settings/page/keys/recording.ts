// The shortcuts tab: its three buttons, and the recording that each of them starts.
import { onMac } from '../../../shell/page/index.ts';
import { $, claimKeys, showToast, t } from '../../../ui/page/index.ts';
import {
  ACTIONS,
  type Action,
  isBareKey,
  isRecordable,
  SC_DEFAULTS,
  shortcutOf,
  shortcutText,
  toAccelerator,
} from '../../shortcuts.ts';
import { outside } from '../outside.ts';
import { SHORTCUTS, saveShortcuts, shortcutState } from './state.ts';

/** A button's id is also the key of its label. */
const BUTTONS = { newPanel: 'scNew', close: 'scClose', dictate: 'scDictate' } as const;
const NOT_SAVED = 'No se pudo guardar el atajo: solo valdrá hasta que cierres la aplicación.';
const NOTICE_MS = 8000;

const isPlainEscape = (event: KeyboardEvent) => event.key === 'Escape' && isBareKey(shortcutOf(event));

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

/** Tells what a key does now, and the way back. The shortcut may have been recorded by accident. */
export function explainShortcut(action: Action, ...more: string[]): void {
  const [now, standard] = [SHORTCUTS, SC_DEFAULTS].map((shortcuts) => shortcutText(shortcuts[action], onMac()));
  const meaning = `«${now}» es el atajo de «${t(BUTTONS[action])}».`;
  showToast([meaning, `Para volver a ${standard}, márcalo en Ajustes → Atajos.`, ...more].join('\n'), NOTICE_MS);
}

function record(action: Action, event: KeyboardEvent): void {
  SHORTCUTS[action] = shortcutOf(event);
  shortcutState.recordingAction = null;
  if (!saveShortcuts()) showToast(NOT_SAVED, NOTICE_MS);
  else if (isBareKey(SHORTCUTS[action])) explainShortcut(action);
  refreshShortcutUI();
}

/** Whether the key that is down may still be the Enter that pressed the button, or the one that was just recorded. */
let isHeld = false;

function takeKey(event: KeyboardEvent): boolean {
  if (event.isComposing || outside.updates.holdsInput()) return false;
  if (event.repeat) return isHeld;
  const action = shortcutState.recordingAction;
  // Whoever presses Escape wants to leave. And a shortcut cannot hold AltGr: what remained would be a key for typing.
  const isOffered = action && isRecordable(event) && !isPlainEscape(event) && !event.getModifierState('AltGraph');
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
