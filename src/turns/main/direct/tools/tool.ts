// What every tool is given: the model's input, which may hold anything, and the turn that it works for.
import { isAbsolute, join, resolve } from 'node:path';
import type { Fields } from '../../../../base/json.ts';
import type { VaultAccess } from '../../vault-access.ts';

/** What the tools of a turn share. Each turn has its own, so that two at once never see each other's folder. */
export interface ToolScope {
  /** The project folder; empty when the turn has none. `set_project` and `open_folder` change it. */
  dir: string;
  readonly reqId: string | undefined;
  readonly mayHave: VaultAccess;
  /** The user has refused the call that ran last. */
  refusedLast: boolean;
  stopped(): boolean;
}

/** Answers the text for the model, or throws. */
export type Tool = (input: Fields, scope: ToolScope) => string | Promise<string>;

export function optionalText(input: Fields, name: string): string | undefined {
  const value = input[name] ?? undefined;
  if (value === undefined || typeof value === 'string') return value;
  throw new Error(`"${name}" must be a string.`);
}

export function requiredText(input: Fields, name: string): string {
  const value = optionalText(input, name);
  if (value === undefined) throw new Error(`"${name}" is required.`);
  return value;
}

/** The absolute path, anywhere on the computer: that is what the tools are for. */
export function resolvePath(path: string | undefined, { dir }: ToolScope, home: string): string {
  if (!path) return dir || home;
  if (path.startsWith('~')) return join(home, path.slice(1));
  return isAbsolute(path) ? path : resolve(dir || home, path);
}
