import { readdirSync } from 'node:fs';
import { attempt } from '../../src/base/answer.ts';
import { browserFolderOf } from '../../src/shell/main/index.ts';
import { procFile } from '../processes.ts';

/** The live processes of the Chromium that runs on this profile: all, or those of one type. Linux only. */
export function browserProcesses(profile: string, type?: 'browser' | 'renderer'): number[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .filter((name) => {
      const command = procFile(Number(name), 'cmdline');
      if (!command.includes(`--user-data-dir=${browserFolderOf(profile)}`)) return false;
      return !type || (/--type=([\w-]+)/.exec(command)?.[1] ?? 'browser') === type;
    })
    .map(Number);
}

export function signalAll(pids: number[], signal: NodeJS.Signals): void {
  for (const pid of pids) attempt(() => process.kill(pid, signal));
}
