import type { ChildProcess } from 'node:child_process';
import type { Clock } from '../clock.ts';
import { KiB } from '../sizes.ts';
import { createTail, type Tail } from '../tail.ts';

export interface Output {
  /** Null after a signal, and when time ran out. */
  code: number | null;
  stdout: Tail;
  stderr: Tail;
  /** Whether time ran out. The child was then killed, and the texts hold what it had printed by then. */
  timedOut: boolean;
}

export interface OutputLimits {
  /** How long the child may take; without it, as long as it likes. */
  timeoutMs?: number;
  /** The most characters of each stream; 64 KiB unless told. */
  max?: number;
  /** What the child gets when time runs out; SIGKILL unless told. */
  signal?: NodeJS.Signals;
}

/** What a child that has just been started prints until it closes. Rejects when it could not start. */
export function outputOf(clock: Clock, child: ChildProcess, limits: OutputLimits = {}): Promise<Output> {
  const { timeoutMs, max = 64 * KiB, signal = 'SIGKILL' } = limits;
  const printed = { stdout: createTail(max), stderr: createTail(max) };
  child.stdout?.setEncoding('utf8').on('data', printed.stdout.add);
  child.stderr?.setEncoding('utf8').on('data', printed.stderr.add);
  let cancel = () => {};
  return new Promise<Output>((resolve, reject) => {
    child.on('error', reject).on('close', (code) => resolve({ code, ...printed, timedOut: false }));
    if (timeoutMs === undefined) return;
    cancel = clock.after(timeoutMs, () => {
      resolve({ code: null, ...printed, timedOut: true });
      child.kill(signal);
      // A process that the child left behind may hold them open.
      child.stdout?.destroy();
      child.stderr?.destroy();
    });
  }).finally(() => cancel());
}
