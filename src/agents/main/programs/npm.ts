// Runs npm and the CLIs' own updaters. They outlive a stop of all agents and the application itself, because an install
// that is cut short leaves the only copy broken.
import type { ChildProcess, StdioOptions } from 'node:child_process';
import { maintenanceEnv } from '../../../accounts/main/cli-paths.ts';
import { scrubProviderCredentialEnv } from '../../../accounts/main/provider-variables.ts';
import { attempt, attemptAsync, messageOf } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Environment } from '../../../base/main/services.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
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
  /** Variables on top of those that all such children have. */
  env?: Environment;
  /** What npm writes to. Another updater has no such folder. */
  folder?: string;
  /** Nobody is held up by it, so whoever waits for it does so until it ends, or hangs and is killed. */
  isLong?: boolean;
  /** What is left to do when it has closed, before any turn starts. Answers what is wrong with the CLI, if anything. */
  complete?(): Promise<string | undefined>;
}

export interface Npm {
  /**
   * Runs one job at a time in the whole application, also when one is past its time and still writes. Before it starts,
   * the npm that an earlier run of the application or one with another profile has at work in the same folder must end.
   */
  conNpm<T extends Pick<Ending, 'cierre'>>(folder: string, job: () => Promise<T>): Promise<T>;
  mantenimiento(run: MaintenanceRun): Promise<Ending>;
  /** Makes a first installation, and answers with the end of its standard error. Rejects when npm cannot start. */
  install(folder: string, program: string, args: string[]): Promise<{ code: number | null; stderr: string }>;
}

export const CLOSED = Promise.resolve();

export function createNpm({ services }: MainContext, { processes }: Pick<ProgramsPorts, 'processes'>): Npm {
  const { clock, fs } = services;
  const { killTree } = processes;
  let _npmCola: Promise<unknown> = CLOSED;

  const markOf = (folder: string) => `npm_${sha256Hex(attempt(() => fs.realpathSync(folder)) ?? folder).slice(0, 16)}`;

  function spawn(
    { program, args, env, folder }: Pick<MaintenanceRun, 'program' | 'args' | 'env' | 'folder'>,
    stdio: StdioOptions,
  ): ChildProcess {
    // Any package's install script could read a key.
    const keyless = { ...scrubProviderCredentialEnv(maintenanceEnv(program)), ...env };
    const marked = folder ? { ...keyless, [RUN_MARK]: markOf(folder) } : keyless;
    return processes.spawnUntracked(program, args, { env: marked, detached: true, stdio });
  }

  async function othersEnd(folder: string): Promise<void> {
    const mark = markOf(folder);
    const deadline = clock.monotonic() + waits.hungNpm;
    const isAtWork = async () => (await processTable(services)).some((row) => row.mark === mark);
    while ((await isAtWork()) && clock.monotonic() < deadline) await pause(clock, waits.earlierNpm);
  }

  function follow(child: ChildProcess, { isLong, complete }: MaintenanceRun): Promise<Ending> {
    return new Promise((resolve) => {
      const cierre = new Promise<void>((closed) => {
        child.on('close', async (code) => {
          const error = await attemptAsync(async () => complete?.());
          end(code === 0 && error ? { ok: false, error } : { ok: code === 0, code });
          closed();
        });
        child.on('error', (failure) => {
          end({ ok: false, error: messageOf(failure) });
          closed();
        });
      });
      const end = (ending: Omit<Ending, 'cierre'>) => {
        cancelCap();
        resolve({ ...ending, cierre });
      };
      // Killed now, it would leave the only copy broken. It goes on, and only those who wait are let go.
      const cancelCap = clock.after(isLong ? waits.hungNpm : waits.updateRun, () => end({ ok: false, timeout: true }));
      const cancelKill = clock.after(waits.hungNpm, () => killTree(child));
      void cierre.then(cancelKill);
    });
  }

  return {
    conNpm(folder, job) {
      const done = _npmCola.then(() => attemptAsync(() => othersEnd(folder))).then(job);
      _npmCola = done.then(({ cierre }) => cierre).catch(() => {});
      return done;
    },
    async mantenimiento(run) {
      try {
        const child = spawn(run, 'ignore');
        return await follow(child, run);
      } catch (failure) {
        return { ok: false, error: messageOf(failure), cierre: CLOSED };
      }
    },
    async install(folder, program, args) {
      // By itself npm would take five minutes to notice that the line is gone.
      const env = { npm_config_fetch_timeout: String(waits.downloadSilence) };
      const child = spawn({ program, args, env, folder }, ['ignore', 'ignore', 'pipe']);
      const { code, stderr, timedOut } = await outputOf(clock, child, { timeoutMs: waits.hungNpm });
      if (timedOut) killTree(child);
      return { code, stderr: stderr.text };
    },
  };
}
