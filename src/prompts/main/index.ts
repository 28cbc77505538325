export { ensurePromptFile } from './ensure.ts';
export { readProjectFile } from './project-file.ts';
export { instruccionesDelProyecto } from './project-instructions.ts';

import type { MainContext } from '../../bridge/main/context.ts';

export function register({ registry }: MainContext): void {
  registry.handle('prompts:list', () => []);
}
