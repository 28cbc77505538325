// Where the programs that agents need may be installed.
import { isAbsolute, join } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { outputOf } from '../../base/main/output.ts';
import type { Services } from '../../base/main/services.ts';
import { waits } from '../waits.ts';

export type BinName = 'claude' | 'codex' | 'npm' | 'node';

/** The part of the main context that finding programs needs. */
export interface CliHost {
  services: Pick<Services, 'clock' | 'fs' | 'spawn' | 'env' | 'platform' | 'folders'>;
  profile: string;
}

const SYSTEM_FOLDERS = ['/opt/homebrew/bin', '/usr/local/bin'];

export const runtimeFolder = ({ profile }: CliHost): string => join(profile, 'runtime');

export const runtimeBinFolder = (host: CliHost): string => join(runtimeFolder(host), 'bin');

export const userNodeFolder = ({ services }: CliHost): string => join(services.folders.home, '.local/node/bin');

/**
 * A start with another home than the account's own is meant to leave this computer's CLIs alone: what the
 * application finds, it also updates. Such a start looks only in its profile, in that home and on its `PATH`.
 */
export function searchesWholeComputer({ services: { fs, folders } }: CliHost): boolean {
  const { home, accountHome } = folders;
  return !!accountHome && attempt(() => fs.realpathSync(home) === fs.realpathSync(accountHome)) === true;
}

/** Where the program may be, in order of preference, whether or not anything is there. */
export function fixedPlaces(host: CliHost, name: BinName): string[] {
  const { home } = host.services.folders;
  const system = searchesWholeComputer(host) ? SYSTEM_FOLDERS : [];
  const native = name === 'claude' ? [join(home, '.claude/local'), join(home, '.local/bin')] : [];
  return [runtimeBinFolder(host), userNodeFolder(host), ...system, ...native].map((folder) => join(folder, name));
}

/** Where the user's shell finds the program: a desktop starts the application without the profile's `PATH`. */
export function askShell({ services }: CliHost, name: BinName): Promise<string | undefined> {
  const [shell, args] =
    services.platform === 'linux'
      ? ['/bin/sh', ['-lc', 'command -v "$1" || true', 'zuv-resolve', name]]
      : ['/bin/zsh', ['-c', `command -v ${name} || true`]];
  return attemptAsync(async () => {
    const child = services.spawn(shell, args, { env: services.env, stdio: ['ignore', 'pipe', 'ignore'] });
    const { stdout, timedOut } = await outputOf(services.clock, child, { timeoutMs: waits.shellLookup });
    const path = stdout.text.trim();
    return !timedOut && isAbsolute(path) ? path : undefined;
  });
}
