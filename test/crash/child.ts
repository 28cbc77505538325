// The process that a crash test lets fail or die. It tells its parent what happens, a line at a time.
import { writeSync } from 'node:fs';
import { attempt, messageOf } from '../../src/base/answer.ts';
import { testContext } from '../context.ts';
import { type FileOperation, systemError, watchedFs } from '../faults.ts';
import { useRoot } from '../profile.ts';
import type { World } from '../world.ts';

/** Answers whether its change was confirmed to the caller. File operations count from `arm()` on. */
export type CrashAct = (context: ReturnType<typeof testContext>, arm: () => void) => boolean | Promise<boolean>;

export interface Fault {
  how: 'fail' | 'kill';
  /** Which operation, from 0. */
  at: number;
}

export interface Order {
  act: string;
  world: World;
  fault?: Fault;
}

export type Report = { operation: string } | { confirmed: boolean; thrown?: string };

const REPORTS = 3;

const report = (line: Report) => writeSync(REPORTS, `${JSON.stringify(line)}\n`);

export async function play(acts: Record<string, CrashAct>): Promise<void> {
  const { act, world, fault } = JSON.parse(process.argv[2] ?? '') as Order;
  const run = acts[act];
  if (!run) throw new Error(`There is no act ${act}`);
  let count: number | undefined;
  let diskFull = false;

  function see({ name, path, tear }: FileOperation): void {
    if (count === undefined) return;
    report({ operation: `${name} ${path.replace(world.home, '~')}` });
    const due = count++ === fault?.at;
    if (!due && !(diskFull && tear)) return;
    // A write fails on a full disk, which stays full.
    diskFull = Boolean(tear);
    attempt(() => tear?.());
    if (fault?.how === 'kill') process.kill(process.pid, 'SIGKILL');
    throw systemError(tear ? 'ENOSPC' : 'EIO');
  }

  const context = testContext({ world, services: { fs: watchedFs(see) } });
  useRoot(context);
  try {
    const confirmed = await run(context, () => {
      count = 0;
    });
    report({ confirmed });
  } catch (failure) {
    report({ confirmed: false, thrown: messageOf(failure) });
  }
  process.exit(0);
}
