// The npm packages of the two CLIs that come by npm, and where it keeps them.
import { join } from 'node:path';
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { recordOf, textEntries } from '../../../base/json.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { isBelow } from '../../../base/paths.ts';
import { architecture } from './runtime/node-release.ts';

export interface CliPackage {
  scope: '@anthropic-ai' | '@openai';
  name: 'claude-code' | 'codex';
}

export const CLAUDE_PACKAGE: CliPackage = { scope: '@anthropic-ai', name: 'claude-code' };
export const CODEX_PACKAGE: CliPackage = { scope: '@openai', name: 'codex' };

export const packageId = ({ scope, name }: CliPackage): string => `${scope}/${name}`;

const RESTO: Record<CliPackage['name'], RegExp> = {
  codex: /^\.codex-[A-Za-z0-9]{6,12}$/,
  'claude-code': /^\.claude-code-[A-Za-z0-9]{6,12}$/,
};

const MODULES = '/lib/node_modules/';

export const packageFolder = (prefix: string, { scope, name }: CliPackage): string =>
  join(prefix, MODULES, scope, name);

/** Where npm installed the program; undefined for one that came by another way. */
export function npmPrefixOf(fs: FileSystem, program: string): string | undefined {
  const real = attempt(() => fs.realpathSync(program)) ?? '';
  const end = real.indexOf(MODULES);
  return end < 0 ? undefined : real.slice(0, end);
}

/** The optional package that brings the program for this computer: its name and the wanted version. */
export const programPackage = (optionalDependencies: unknown, platform: NodeJS.Platform) =>
  textEntries(recordOf(optionalDependencies)).find(([name]) => name.endsWith(`-${platform}-${architecture()}`));

/** Whether this user may change the package there. */
export const canInstall = (fs: FileSystem, prefix: string, { scope }: CliPackage): boolean =>
  attempt(() => {
    fs.accessSync(join(prefix, MODULES, scope), fs.constants.W_OK);
    return true;
  }) ?? false;

/** Where an installation goes: with the private runtime's npm into the runtime, with any other where it always does. */
export const ownPrefix = (): string | undefined =>
  isBelow(cliPaths.NPM_BIN, cliPaths.RUNTIME_DIR) ? cliPaths.RUNTIME_DIR : undefined;

/** The arguments of an npm that installs there, or without a prefix in its own folder. */
export const installArgs = (prefix: string | undefined, ...rest: string[]): string[] => [
  ...['install', '-g', ...(prefix ? ['--prefix', prefix] : [])],
  ...rest,
];

/**
 * Removes the backups that an npm leaves beside a package when it dies in an update: every later install of the package
 * would fail on them. Answers how many there were. What cannot be removed stays.
 */
export async function limpiaRestosNpm(fs: FileSystem, prefix: string, { scope, name }: CliPackage): Promise<number> {
  const folder = join(prefix, MODULES, scope);
  const found = (attempt(() => fs.readdirSync(folder)) ?? []).filter((entry) => RESTO[name].test(entry));
  const removed = await Promise.all(
    found.map((entry) =>
      attemptAsync(async () => {
        await fs.promises.rm(join(folder, entry), { recursive: true, force: true });
        return entry;
      }),
    ),
  );
  return removed.filter(Boolean).length;
}
