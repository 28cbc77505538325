export function dictateIntoField(): void {}
