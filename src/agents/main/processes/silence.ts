// Collects a run whose CLI is gone while its output never closed. A long, quiet command is never cut.
import type { ChildProcess } from 'node:child_process';
import type { Clock } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';
import { sleepState } from '../sleep.ts';
import { hasExited } from './groups.ts';

export interface SilenceOptions {
  /** Milliseconds of silence. Time asleep does not count. */
  presupuesto: number;
  /** Called once at most. */
  alMorir(): void;
  /** A getter where the child comes later or changes. Without either, the budget alone decides. */
  proc?: ChildProcess | (() => ChildProcess | null | undefined);
}

export interface SilenceWatch {
  /** For every chunk of output. */
  vivo(): void;
  para(): void;
}

export function watchSilence(clock: Clock, { presupuesto, alMorir, proc }: SilenceOptions): SilenceWatch {
  const tick = waits.VIGILA_TIC;
  let silence = 0;
  let generation = sleepState.suspendGen;

  function vivo(): void {
    silence = 0;
  }

  const para = clock.every(tick, () => {
    const slept = sleepState.suspending || sleepState.suspendGen !== generation;
    generation = sleepState.suspendGen;
    if (slept) return;
    silence += tick;
    const child = typeof proc === 'function' ? proc() : proc;
    const dead = !!child && hasExited(child);
    if (silence < presupuesto && !(dead && silence >= waits.VIGILA_MUERTO)) return;
    if (proc && !dead) return vivo();
    para();
    alMorir();
  });

  return { vivo, para };
}
