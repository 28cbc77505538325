export function renderSkillsView(): void {}

export function startSkillsView(): void {}
