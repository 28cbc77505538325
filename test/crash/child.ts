// The inside of a process that a crash test lets fail or die.
import { openSync, writeSync } from 'node:fs';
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
  /** The file for what happens, a `Report` a line. */
  reports: string;
}

export type Report = { operation: string } | { confirmed: boolean; thrown?: string };

export async function playAct(acts: Record<string, CrashAct>, { act, world, fault, reports }: Order): Promise<void> {
  const run = acts[act];
  if (!run) throw new Error(`There is no act ${act}`);
  Object.assign(process.env, world.env);
  const file = openSync(reports, 'w');
  const report = (line: Report) => writeSync(file, `${JSON.stringify(line)}\n`);
  let count: number | undefined;
  let diskFull = false;
  let isOver = false;

  function see(operation: FileOperation): void {
    const { name, path, tear } = operation;
    // What an act leaves undone stays so, as if its process had ended.
    if (isOver) operation.until = new Promise(() => {});
    if (isOver || count === undefined) return;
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
  isOver = true;
}
