// Runs npm and the CLIs' own updaters. They outlive a stop of all agents and the application itself, because an install
// that is cut short leaves the only copy broken.
import type { ChildProcess, StdioOptions } from 'node:child_process';
import type { CliHouse } from '../../../accounts/records.ts';
import { attemptAsync, messageOf } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Environment } from '../../../base/main/services.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import { raiseBarrier } from '../barriers.ts';
import { processTable, RUN_MARK } from '../processes/process-table.ts';
import type { ProgramsPorts } from './ports.ts';

/** How a run ended for whoever waits for it. */
export interface Ending {
  ok: boolean;
  code?: number | null;
  error?: string;
  timeout?: boolean;
  /** Completes when the child has really closed. */
  cierre: Promise<void>;
}

export interface MaintenanceRun {
  program: string;
  args: string[];
  env: Environment;
  /** No turn of this house starts until the run has ended. */
  barrier?: CliHouse;
  /** Kill it when its time is up. Without this it goes on, and only those who wait are let go. */
  killAtCap: boolean;
  /** What is left to do after a good exit, before any turn starts. */
  complete?(): unknown;
}

export interface Npm {
  /** One job at a time in the whole application, also when one is past its time and still writes. */
  conNpm<T extends Pick<Ending, 'cierre'>>(job: () => Promise<T>): Promise<T>;
  mantenimiento(run: MaintenanceRun): Promise<Ending>;
  /** A first installation, with the end of its standard error. Rejects when npm cannot start. */
  install(program: string, args: string[]): Promise<{ code: number | null; stderr: string }>;
}

export const CLOSED = Promise.resolve();

export function createNpm({ services, profile }: MainContext, { processes, signIn }: ProgramsPorts): Npm {
  const { clock } = services;
  const { killTree } = processes;
  const mark = `npm_${sha256Hex(profile).slice(0, 16)}`;
  let _npmCola: Promise<unknown> | undefined;

  function spawn(program: string, args: string[], env: Environment, stdio: StdioOptions): ChildProcess {
    return processes.spawnUntracked(program, args, { env: { ...env, [RUN_MARK]: mark }, detached: true, stdio });
  }

  /** What an earlier run of the application, ended meanwhile, has left at work in the same folders. */
  async function earlierRunsEnd(): Promise<void> {
    const deadline = clock.monotonic() + waits.hungNpm;
    const isLeft = async () => (await processTable(services)).some((row) => row.mark === mark);
    while ((await isLeft()) && clock.monotonic() < deadline) await pause(clock, waits.earlierNpm);
  }

  function follow(child: ChildProcess, { barrier, killAtCap, complete }: MaintenanceRun): Promise<Ending> {
    const standing = barrier && raiseBarrier(barrier);
    return new Promise((resolve) => {
      const cierre = new Promise<void>((closed) => child.on('close', () => closed()).on('error', () => closed()));
      const end = (ending: Omit<Ending, 'cierre'>) => {
        cancelCap();
        standing?.release();
        resolve({ ...ending, cierre });
      };
      const cancelCap = clock.after(waits.updateRun, () => {
        if (killAtCap) killTree(child);
        end({ ok: false, timeout: true });
      });
      const cancelKill = clock.after(waits.hungNpm, () => killTree(child));
      void cierre.then(cancelKill);
      child.on('close', (code) => {
        if (code === 0) complete?.();
        end({ ok: code === 0, code });
      });
      child.on('error', (failure) => end({ ok: false, error: messageOf(failure) }));
    });
  }

  return {
    conNpm(job) {
      _npmCola ??= attemptAsync(earlierRunsEnd);
      const done = _npmCola.then(job);
      _npmCola = done.then(({ cierre }) => cierre).catch(() => {});
      return done;
    },
    async mantenimiento(run) {
      try {
        const child = spawn(run.program, run.args, run.env, 'ignore');
        return await follow(child, run);
      } catch (failure) {
        return { ok: false, error: messageOf(failure), cierre: CLOSED };
      }
    },
    async install(program, args) {
      const child = spawn(program, args, signIn().claudeSpawnEnv(), ['ignore', 'ignore', 'pipe']);
      const { code, stderr, timedOut } = await outputOf(clock, child, { timeoutMs: waits.hungNpm });
      if (timedOut) killTree(child);
      return { code, stderr: stderr.text };
    },
  };
}
