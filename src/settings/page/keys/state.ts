import { readStored, writeStored } from '../../../base/storage.ts';
import { onMac } from '../../../shell/page/index.ts';
import { showSentence } from '../../../ui/page/index.ts';
import { type Action, readShortcuts, type Shortcuts, shortcutText } from '../../shortcuts.ts';
import { returnTakenKeys } from '../../taken-keys.ts';
import { outside } from '../outside.ts';

const STORAGE_KEY = 'shortcuts';

/** The user's shortcuts, filled at the start. */
export const SHORTCUTS = {} as Shortcuts;

export const shortcutState = {
  /** The action whose shortcut the next key press becomes. */
  recordingAction: null as Action | null,
};

/** Reads the shortcuts. What earlier versions let them have is told once. */
export function loadShortcuts(): void {
  Object.assign(SHORTCUTS, readShortcuts(readStored(outside.storage, STORAGE_KEY)));
  const returned = returnTakenKeys(SHORTCUTS, onMac());
  if (returned.length === 0) return;
  saveShortcuts();
  showSentence(returned.join('\n'));
}

/** Saves the shortcuts. False when page storage refuses. */
export const saveShortcuts = () => writeStored(outside.storage, STORAGE_KEY, JSON.stringify(SHORTCUTS));

export const closeShortcutText = () => shortcutText(SHORTCUTS.close, onMac());
