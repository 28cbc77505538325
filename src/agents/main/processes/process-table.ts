// What the system tells of its processes.
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';

/** The variable by which a child and all that descends from it are recognised after the application's own end. */
export const RUN_MARK = 'ZUV_RUN';

export interface ProcessRow {
  pid: number;
  parent: number;
  group: number;
  /** Empty where the system does not tell it. With the id it names one process for ever. */
  started: string;
  /** Empty for a process without one, and for one whose environment the system keeps to itself. */
  mark: string;
  /** It carries a mark, and has a terminal or a window: somebody may be working in it. */
  inUse: boolean;
}

export interface ProcessStat {
  state?: string;
  parent?: string;
  group?: string;
  /** The number of its terminal, or "0". */
  terminal?: string;
  /** When it started, in ticks since the machine did. */
  startTime?: string;
}

const PS_OUTPUT_MAX = 32 * MiB;

/** Reads a process's `stat`. The program's name stands before the fields, in brackets, and may hold anything. */
export function parseStat(text = ''): ProcessStat {
  const fields = text.slice(text.lastIndexOf(') ') + 2).split(' ');
  return { state: fields[0], parent: fields[1], group: fields[2], terminal: fields[4], startTime: fields[19] };
}

function bootId(fs: FileSystem): string {
  return attempt(() => fs.readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()) ?? '';
}

const startOf = (boot: string, { startTime }: ProcessStat) => (boot && startTime ? `${boot} ${startTime}` : '');

/** The start of a new child, in the form of `ProcessRow`. Read at once, since the child may soon be gone. */
export function startedAt({ fs, platform }: Pick<Services, 'fs' | 'platform'>, pid: number): string {
  if (platform !== 'linux') return '';
  const stat = parseStat(attempt(() => fs.readFileSync(`/proc/${pid}/stat`, 'utf8')));
  return startOf(bootId(fs), stat);
}

/** Finds the libraries of windows: whatever opens one has one of these in its memory. */
const OF_WINDOWS = /\/lib(?:X11|xcb|wayland-client)\.so/;

const markIn = (environment: string) => new RegExp(`(?:^|[\\0 ])${RUN_MARK}=(\\w+)`).exec(environment)?.[1] ?? '';

async function linuxTable(fs: FileSystem): Promise<ProcessRow[]> {
  const boot = bootId(fs);
  const read = (pid: string, name: string) =>
    attemptAsync(() => fs.promises.readFile(join('/proc', pid, name), 'utf8'));
  const pids = (await fs.promises.readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const rows = await Promise.all(
    pids.map(async (pid): Promise<ProcessRow[]> => {
      const stat = parseStat(await read(pid, 'stat'));
      // One that has ended, but was not collected by its parent, is no process any more.
      if (!stat.startTime || stat.state === 'Z') return [];
      const mark = markIn((await read(pid, 'environ')) ?? '');
      const inUse = mark !== '' && (stat.terminal !== '0' || OF_WINDOWS.test((await read(pid, 'maps')) ?? ''));
      const [parent, group] = [Number(stat.parent), Number(stat.group)];
      return [{ pid: Number(pid), parent, group, started: startOf(boot, stat), mark, inUse }];
    }),
  );
  return rows.flat();
}

async function macTable({ clock, env, spawn }: Services): Promise<ProcessRow[]> {
  const columns = 'pid=,ppid=,pgid=,tty=,command=';
  const child = spawn('/bin/ps', ['-axEww', '-o', columns], { env, stdio: ['ignore', 'pipe', 'ignore'] });
  const { stdout } = await outputOf(clock, child, { timeoutMs: waits.processTable, max: PS_OUTPUT_MAX });
  const rows = stdout.text.matchAll(/^ *(\d+) +(\d+) +(\d+) +(\S+) +(.*)$/gm);
  return [...rows].map(([, pid, parent, group, terminal, command = '']) => {
    const mark = markIn(command);
    const inUse = mark !== '' && (terminal !== '??' || command.includes('.app/Contents/MacOS/'));
    return { pid: Number(pid), parent: Number(parent), group: Number(group), started: '', mark, inUse };
  });
}

/** Every process that lives now. Rejects when the system does not tell. */
export function processTable(services: Services): Promise<ProcessRow[]> {
  return services.platform === 'linux' ? linuxTable(services.fs) : macTable(services);
}
