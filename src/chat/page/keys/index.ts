export function startChatKeys(): void {}
