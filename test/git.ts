import { execFileSync } from 'node:child_process';

const WHO = ['AUTHOR', 'COMMITTER'].flatMap((role) => [
  [`GIT_${role}_NAME`, 'x'],
  [`GIT_${role}_EMAIL`, 'x@x'],
]);

/** Runs git, with no settings of whoever runs this, who may be git itself. The lines that it prints. */
export function git(folder: string, ...args: string[]): string[] {
  const env = { PATH: process.env.PATH, HOME: folder, GIT_CONFIG_NOSYSTEM: '1', ...Object.fromEntries(WHO) };
  return execFileSync('git', args, { cwd: folder, encoding: 'utf8', env, stdio: 'pipe' }).split('\n').filter(Boolean);
}
