export { redoLook, revertAppearanceDraft, undoLook } from './draft.ts';
export { closeSettings, isSettingsOpen, openSettings, startSettingsWindow } from './window.ts';
