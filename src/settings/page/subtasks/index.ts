export function startSubtasks(): void {}
export function openSubtasksModal(): void {}
