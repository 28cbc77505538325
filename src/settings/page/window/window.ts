/*
 * Wires up the settings dialog once and then runs each opening as an edit of the appearance draft.
 * Opening begins the edit, and closing ends it by saving or, with `revert`, by undoing it.
 * startSettingsWindow has to run first, since it loads the appearance and attaches the listeners.
 */
import { $, closeModal, isShown, onBackdropClick, openModal, setShown } from '../../../ui/page/index.ts';
import { startControls } from './controls.ts';
import { loadAppearance, openAppearanceEditing, revertAppearanceDraft, saveAppearanceDraft } from './draft.ts';
import { centreCard, startDragging } from './drag.ts';
import { closeUiFontPop, initUiFontSelect, isUiFontPopOpen } from './font-picker.ts';
import { startPresets } from './presets.ts';

const SETTINGS_TABS = { appearance: 'panelAppearance', shortcuts: 'panelShortcuts' };

export const isSettingsOpen = () => isShown($('settings'));

export function startSettingsWindow(): void {
  loadAppearance();
  initUiFontSelect();
  startControls();
  startPresets();
  startDragging();
  // The arrow keeps the click event out of `revert`, where it would count as true and discard the
  // draft.
  $('setClose').addEventListener('click', () => closeSettings());
  onBackdropClick($('settings'), closeSettings);
}

export function openSettings(tab?: string): void {
  // Asked again while it is open, it would take an unsaved preview for saved.
  if (!isSettingsOpen()) openAppearanceEditing();
  centreCard();
  if (tab) switchTab(tab);
  openModal($('settings'), {
    focus: $('setCard'),
    // Escape undoes one layer at a time: an open font list closes first, and the next press
    // reverts the draft.
    onEscape: () => (isUiFontPopOpen() ? closeUiFontPop() : closeSettings(true)),
  });
}

export function closeSettings(revert = false): void {
  if (revert) revertAppearanceDraft();
  else saveAppearanceDraft();
  closeUiFontPop();
  closeModal($('settings'));
}

function switchTab(tab: string): void {
  // A name that is no key of SETTINGS_TABS hides both panels.
  for (const [name, id] of Object.entries(SETTINGS_TABS)) setShown($(id), name === tab);
}
