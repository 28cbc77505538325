// Where the prompts of a scope lie: of a workspace, or without a folder of the data root.
import { basename, join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot, isWithinReach } from '../../workspaces/main/index.ts';
import type { PromptAddress } from '../channels.ts';

export const activePromptOf = (scope: string) => join(scope, 'PROMPT.md');

export const promptsBaseOf = (scope: string) => join(scope, '.zuv', 'prompts');

/** Undefined while the folder is away: whatever were made in its place would pass for it, found empty. */
export function scopeFolder(context: MainContext, folder?: string | null): string | undefined {
  const { fs, folders } = context.services;
  const scope = folder || dataRoot.zuvRootPath || folders.home;
  return isWithinReach(context, scope) && attempt(() => fs.statSync(scope).isDirectory()) ? scope : undefined;
}

/** The bare name of a saved prompt's file, whatever path stands before it. */
function safePromptFile(name: unknown): string | undefined {
  const file = typeof name === 'string' ? basename(name) : '';
  return /^[^/\\]+\.md$/.test(file) ? file : undefined;
}

/** Undefined for a name that is refused. */
export function promptPath(scope: string, { kind, file }: PromptAddress): string | undefined {
  if (kind === 'active') return activePromptOf(scope);
  const name = safePromptFile(file);
  return name && join(promptsBaseOf(scope), name);
}
