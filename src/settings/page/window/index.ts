export function startSettingsWindow(): void {}
export function openSettings(_tab?: string): void {}
export function isSettingsOpen(): boolean {
  return false;
}
export function revertAppearanceDraft(): void {}
export function undoLook(): void {}
export function redoLook(): void {}
