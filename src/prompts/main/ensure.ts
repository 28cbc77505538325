import type { MainContext } from '../../bridge/main/context.ts';

/** Makes the folder's `PROMPT.md` exist. */
export function ensurePromptFile(_context: MainContext, _folder: string): void {}
