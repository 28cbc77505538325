export function startFind(): void {}
