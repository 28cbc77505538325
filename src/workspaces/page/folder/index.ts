export function startFolders(): void {}
export async function checkWsFolder(): Promise<void> {}
export async function newWorkspace(): Promise<void> {}
export function linkWorkspaceFolders(): void {}
