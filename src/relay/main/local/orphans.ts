// What an earlier start has left of its web server, when a crash kept it from ending it.
import { attemptAsync, codeOf } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { MINUTE } from '../../../base/durations.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';
import type { ServerProgram } from './program.ts';

/** What `ps` has to list: the processes, each with its environment, in lines of any length. */
const TABLE = ['-axEww', '-o', 'pid=,uid=,ppid=,command='];
const TABLE_MS = 5_000;
const TABLE_MAX = 64 * MiB;

const ROW = /^ *(\d+) +(\d+) +(\d+) +(.*)$/gm;
const VARIABLE = /^[A-Za-z_]\w*=/;

/** Whether the environment names exactly this folder, whose path may hold blanks and begin another one's. */
function worksIn(root: string, line: string): boolean {
  const mark = ` QOR_DATA_ROOT=${root} `;
  for (let at = line.indexOf(mark); at >= 0; at = line.indexOf(mark, at + 1)) {
    const next = line.slice(at + mark.length);
    if (next === '' || VARIABLE.test(next)) return true;
  }
  return false;
}

/** The ids of what is left: this user's processes without a parent, at work in this profile's folder. */
export function huerfanos(table: string, { runtime, seed, server }: ServerProgram, root: string): number[] {
  const commands = [server, seed].map((script) => `${runtime} ${script} `);
  return [...table.matchAll(ROW)].flatMap(([, pid, uid, parent, rest = '']) => {
    const line = `${rest.trim()} `;
    const isOurs = Number(uid) === process.getuid?.() && parent === '1' && Number(pid) !== process.pid;
    return isOurs && commands.some((command) => line.startsWith(command)) && worksIn(root, line) ? [Number(pid)] : [];
  });
}

async function processTable({ clock, spawn }: Services): Promise<string> {
  const read = await attemptAsync(() =>
    outputOf(clock, spawn('/bin/ps', TABLE, { stdio: ['ignore', 'pipe', 'ignore'] }), {
      timeoutMs: TABLE_MS,
      max: TABLE_MAX,
    }),
  );
  return read?.code === 0 ? read.stdout.text : '';
}

/** Ends what is left, and waits for as long as it needs to save its work. */
export async function liberaHuerfanos(services: Services, program: ServerProgram, root: string): Promise<void> {
  const { clock, machine } = services;

  function signal(pid: number, name: NodeJS.Signals | 0): boolean {
    try {
      machine.kill(pid, name);
      return true;
    } catch (failure) {
      return codeOf(failure) === 'EPERM';
    }
  }

  const isAlive = (pid: number) => signal(pid, 0);
  const orphans = huerfanos(await processTable(services), program, root);
  for (const pid of orphans) signal(pid, 'SIGTERM');
  let toldAt = clock.monotonic();
  for (let left = orphans.filter(isAlive); left.length > 0; left = left.filter(isAlive)) {
    if (clock.monotonic() - toldAt >= MINUTE) {
      toldAt = clock.monotonic();
      console.error(
        `[local] the previous server of this profile is still saving its work: waiting (pids ${left.join(',')})`,
      );
    }
    await pause(clock, waits.localLook);
  }
}
