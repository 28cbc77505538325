export { startKeys } from './actions.ts';
export { refreshShortcutUI } from './recording.ts';
export { closeShortcutText, SHORTCUTS, shortcutState } from './state.ts';
