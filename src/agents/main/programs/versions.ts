// What version a program has. Its answer is also the proof that it runs.
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { isNewer, type Version } from '../claude/choice.ts';
import type { ProgramsPorts } from './ports.ts';

export interface Versions {
  /** The first three numbers joined by dots that the program prints; empty when it fails or prints none. */
  versionCorta(program: string, args: string[], timeoutMs?: number): Promise<string>;
  /** Of the Claude CLI. Asked of npm, which knows the user's own registry; empty when it cannot tell. */
  ultimaPublicadaClaude(): Promise<string>;
}

function numbersOf(version: string): Version {
  const [major, minor, patch] = version.split('.').map((part) => Number(part) || 0);
  return [major ?? 0, minor ?? 0, patch ?? 0];
}

/** Whether `a` is older than `b`. */
export const versionMenor = (a: string, b: string): boolean => isNewer(numbersOf(b), numbersOf(a));

export function createVersions(
  { clock }: Pick<Services, 'clock'>,
  { spawnUntracked, killTree }: Pick<ProgramsPorts['processes'], 'spawnUntracked' | 'killTree'>,
): Versions {
  async function ask(program: string, args: string[], timeoutMs: number): Promise<string | undefined> {
    const env = { ...cliPaths.CLAUDE_ENV };
    // In a group of its own: a launcher that hangs has started the real program.
    const child = spawnUntracked(program, args, { env, detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
    const { code, stdout, timedOut } = await outputOf(clock, child, { timeoutMs });
    if (timedOut) killTree(child);
    return code === 0 && !stdout.cut ? /\d+\.\d+\.\d+/.exec(stdout.text)?.[0] : undefined;
  }

  async function versionCorta(program: string, args: string[], timeoutMs = waits.programVersion): Promise<string> {
    return (await attemptAsync(() => ask(program, args, timeoutMs))) ?? '';
  }

  return {
    versionCorta,
    ultimaPublicadaClaude: () =>
      versionCorta(cliPaths.NPM_BIN, ['view', '@anthropic-ai/claude-code', 'version'], waits.publishedVersion),
  };
}
