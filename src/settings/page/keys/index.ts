export { closeShortcutText, startKeys } from './close-and-undo.ts';
export function refreshShortcutUI(): void {}
