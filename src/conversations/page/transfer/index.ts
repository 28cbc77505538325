export function startTransfer(): void {}
