// What version a program has. Its answer is also the proof that it runs.
import { cliPaths, maintenanceEnv } from '../../../accounts/main/cli-paths.ts';
import { scrubProviderCredentialEnv } from '../../../accounts/main/provider-variables.ts';
import { compara } from '../../../accounts/mejor-opus.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { parseJson, recordOf, textOf } from '../../../base/json.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { programPackage } from './packages.ts';
import type { ProgramsPorts } from './ports.ts';

export interface Versions {
  /** The first three numbers joined by dots that the program prints; empty when it fails or prints none. */
  versionCorta(program: string, args: string[], timeoutMs?: number): Promise<string>;
  /** The published version of the Claude CLI, from npm, which knows the user's registry; empty when it cannot tell. */
  ultimaPublicadaClaude(): Promise<string>;
  /** The newest version. Its `parts` are the package and, if known, the one that brings its program for this computer. */
  newestRelease(npm: string, id: string): Promise<{ version: string; parts: [string, ...string[]] }>;
}

/** Has npm give up soon: somebody may wait for an update, and it would wait a quarter of an hour for a silent registry. */
export const QUICK_TO_GIVE_UP = {
  // This limits silence alone: a slow download goes on.
  npm_config_fetch_timeout: '15000',
  npm_config_fetch_retry_mintimeout: '1000',
  npm_config_fetch_retry_maxtimeout: '2000',
};

const numbersOf = (version: string) => version.split('.', 3).map((part) => Number(part) || 0);

/** Whether `a` is older than `b`. */
export const versionMenor = (a: string, b: string): boolean => compara(numbersOf(a), numbersOf(b)) < 0;

export function createVersions(
  { clock, platform }: Pick<Services, 'clock' | 'platform'>,
  { spawnUntracked, killTree }: Pick<ProgramsPorts['processes'], 'spawnUntracked' | 'killTree'>,
): Versions {
  async function ask(program: string, args: string[], timeoutMs: number): Promise<string | undefined> {
    const env = { ...scrubProviderCredentialEnv(maintenanceEnv(program)), ...QUICK_TO_GIVE_UP };
    // It leads a group of its own: a launcher that hangs has started the real program.
    const child = spawnUntracked(program, args, { env, detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
    const { code, stdout, timedOut } = await outputOf(clock, child, { timeoutMs });
    if (timedOut) killTree(child);
    return code === 0 && !stdout.cut ? stdout.text : undefined;
  }

  async function versionCorta(program: string, args: string[], timeoutMs = waits.programVersion): Promise<string> {
    const printed = await attemptAsync(() => ask(program, args, timeoutMs));
    return /\d+\.\d+\.\d+/.exec(printed ?? '')?.[0] ?? '';
  }

  return {
    versionCorta,
    ultimaPublicadaClaude: () =>
      versionCorta(cliPaths.NPM_BIN, ['view', '@anthropic-ai/claude-code', 'version'], waits.publishedVersion),
    async newestRelease(npm, id) {
      const args = ['view', `${id}@latest`, 'version', 'optionalDependencies', '--json'];
      // Without an answer the program itself would only be downloaded while it is installed, and turns wait.
      const printed = await attemptAsync(() => ask(npm, args, waits.downloadSilence));
      const { version, optionalDependencies } = recordOf(parseJson(printed));
      const [name, wanted = ''] = programPackage(optionalDependencies, platform) ?? [];
      // One package can stand for another, as in "npm:@openai/codex@1.2.3-linux-x64".
      const program = wanted.startsWith('npm:') ? wanted.slice('npm:'.length) : `${name}@${wanted}`;
      const release = `${id}@${textOf(version) || 'latest'}`;
      return { version: textOf(version), parts: name ? [release, program] : [release] };
    },
  };
}
