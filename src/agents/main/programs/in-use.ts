// Whether anybody runs a program whose files are about to be replaced.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { isBelow } from '../../../base/paths.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import { processTable } from '../processes/process-table.ts';
import type { ProgramsPorts } from './ports.ts';

export interface InUse {
  /** Waits until nobody runs a program from this folder. False when `isOver` says first that the wait is over. */
  isFree(folder: string, isOver: () => boolean): Promise<boolean>;
}

export function createInUse({ services, shell }: MainContext, { processes }: Pick<ProgramsPorts, 'processes'>): InUse {
  const { clock, fs, platform } = services;
  let isQuitting = false;

  // All agents end then, but what began now would be cut short.
  shell.lifecycle.beforeQuit(() => {
    isQuitting = true;
  });

  const realOf = (path: string) => attempt(() => fs.realpathSync(path)) ?? path;

  /** Whether an agent runs it by a command of its own, to ask another model. Only Linux tells. */
  async function isNested(folder: string): Promise<boolean> {
    if (platform !== 'linux') return false;
    const rows = (await attemptAsync(() => processTable(services))) ?? [];
    const ofAgents = rows.filter(({ mark, inUse }) => mark && !inUse);
    const programs = ofAgents.map(({ pid }) => attemptAsync(() => fs.promises.readlink(`/proc/${pid}/exe`)));
    return (await Promise.all(programs)).some((program) => program && isBelow(program, folder));
  }

  return {
    async isFree(given, isOver) {
      const folder = realOf(given);
      for (;;) {
        const isRun = [...processes.liveProcs].some(({ spawnfile }) => isBelow(realOf(spawnfile), folder));
        if (!isRun && !isQuitting && !(await isNested(folder))) return true;
        if (isOver()) return false;
        await pause(clock, isRun ? waits.programLook : waits.nestedLook);
      }
    },
  };
}
