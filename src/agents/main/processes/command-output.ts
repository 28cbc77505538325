import type { ChildProcess } from 'node:child_process';
import type { Clock } from '../../../base/clock.ts';
import type { Environment } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { whenOutputIsHeld } from './held-output.ts';

export interface ExecOptions {
  cwd?: string;
  env?: Environment;
  /** The system's `sh` unless told. */
  shell?: string;
  /** Milliseconds; without it the command may run for ever. */
  timeout?: number;
  /** Bytes of each stream; 1 MiB unless told. */
  maxBuffer?: number;
}

/** Hears how a command ended. After a failure the texts hold what was printed until then. */
export type ExecCallback = (failure: Error | null, stdout: string, stderr: string) => void;

interface Command extends Pick<ExecOptions, 'timeout' | 'maxBuffer'> {
  line: string;
  child: ChildProcess;
  stop(): void;
}

/** Keeps the beginning of what a command prints, and stops it at either limit. */
export function reportOutput(clock: Clock, command: Command, done: ExecCallback): void {
  const { line, child, stop, timeout, maxBuffer = MiB } = command;
  const printed = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
  const cancelTimeout = timeout ? clock.after(timeout, () => cut(`Command timed out: ${line}`)) : undefined;
  let reported = false;

  function report(failure: Error | null): void {
    if (reported) return;
    reported = true;
    cancelTimeout?.();
    done(failure, Buffer.concat(printed.stdout).toString(), Buffer.concat(printed.stderr).toString());
  }

  function cut(message: string): void {
    stop();
    report(new Error(message));
  }

  for (const stream of ['stdout', 'stderr'] as const) {
    let room = maxBuffer;
    child[stream]?.on('data', (chunk: Buffer) => {
      if (reported) return;
      printed[stream].push(chunk.subarray(0, room));
      room -= chunk.length;
      if (room < 0) cut(`Command printed too much: ${line}`);
    });
  }
  const end = () => report(child.exitCode === 0 ? null : new Error(`Command failed: ${line}`));
  child.on('error', report);
  child.on('close', end);
  whenOutputIsHeld(clock, child, end);
}
