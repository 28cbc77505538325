// The one way to start, watch and end the child processes of agent work.
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { subscriptionSpawnEnv } from '../../../accounts/main/credential-env.ts';
import { subscriptionProviderForCommand } from '../../../accounts/main/turn-scope.ts';
import type { Environment } from '../../../base/main/services.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { killRegisteredRuns } from '../running-turns.ts';
import { type ExecCallback, type ExecOptions, reportOutput } from './command-output.ts';
import { createGroups, whenEnded } from './groups.ts';
import { createOomMark } from './out-of-memory.ts';
import { type SilenceOptions, type SilenceWatch, watchSilence } from './silence.ts';

export type { SilenceOptions, SilenceWatch };

export interface Processes {
  /** The children of `spawn` and `exec` that have not exited. */
  readonly liveProcs: ReadonlySet<ChildProcess>;
  /**
   * Adds the credential held for the command's provider. A child that cannot start either throws, or has no id and
   * reports 'error'.
   */
  spawn(command: string, args?: string[], options?: SpawnOptions): ChildProcess;
  spawn(command: string, options: SpawnOptions): ChildProcess;
  /** A shell command line, in a group of its own and without input. It gets no credential. */
  exec(line: string, options: ExecOptions, done: ExecCallback): ChildProcess;
  /** For installers and updaters, which must outlive `killAllRuns`. */
  spawnUntracked(command: string, args: string[], options?: SpawnOptions): ChildProcess;
  /** SIGKILL unless told. To the group of a `detached` child, also after its own exit; to any other child alone. */
  killTree(child: ChildProcess, signal?: NodeJS.Signals): void;
  /** TERM at once. 2 s later whatever is left of the group gets KILL, and the child's pipes are closed. */
  segadoInmediato(child: ChildProcess): void;
  /** The second half of that, at once. */
  finishStop(child: ChildProcess): void;
  /** Ends every run and every wait for a slot, and leaves nothing to a timer: the application may exit next. */
  killAllRuns(): void;
  /** For a quit that can no longer be cancelled: a tracked child that starts from now on is killed at once. */
  refuseNewChildren(): void;
  vigilaSilencio(options: SilenceOptions): SilenceWatch;
}

export interface ProcessPorts {
  /** The whole environment of a compatible house's child, checked once more. Throws when it must not start. */
  entornoFinalCompat(env: Environment): Environment;
}

const ignore = () => {};

export function createProcesses({ services, modes }: MainContext, ports: ProcessPorts): Processes {
  const liveProcs = new Set<ChildProcess>();
  const groups = createGroups(services);
  const oomAgente = createOomMark(services);
  let quitting = false;

  function environmentFor(command: string, given: Environment | undefined): Environment {
    if (given?.ZUV_CASA_COMPAT) return ports.entornoFinalCompat(given);
    return subscriptionSpawnEnv(subscriptionProviderForCommand(command), given ?? services.env, modes);
  }

  function spawnUntracked(command: string, args: string[], options: SpawnOptions = {}): ChildProcess {
    const child = services.spawn(command, args, { ...options, env: options.env ?? services.env });
    // Unheard, a failed start or a write to a child that is gone would end the application.
    child.on('error', ignore);
    child.stdin?.on('error', ignore);
    if (options.detached) groups.adopt(child);
    return child;
  }

  function _track(child: ChildProcess): ChildProcess {
    liveProcs.add(child);
    whenEnded(child, () => liveProcs.delete(child));
    oomAgente(child);
    if (quitting) groups.killTree(child);
    return child;
  }

  function spawn(command: string, args: string[] | SpawnOptions = [], options: SpawnOptions = {}): ChildProcess {
    if (!Array.isArray(args)) return spawn(command, [], args);
    return _track(spawnUntracked(command, args, { ...options, env: environmentFor(command, options.env) }));
  }

  return {
    liveProcs,
    spawn,
    exec(line, { cwd, env, shell, ...limits }, done) {
      const child = _track(
        spawnUntracked(line, [], { cwd, env, shell: shell ?? true, detached: true, stdio: ['ignore', 'pipe', 'pipe'] }),
      );
      reportOutput(services.clock, { line, child, stop: () => groups.segadoInmediato(child), ...limits }, done);
      return child;
    },
    spawnUntracked,
    killTree: groups.killTree,
    segadoInmediato: groups.segadoInmediato,
    finishStop: groups.finishStop,
    killAllRuns() {
      killRegisteredRuns();
      for (const child of liveProcs) groups.killTree(child);
      liveProcs.clear();
      groups.finishStops();
    },
    refuseNewChildren() {
      quitting = true;
    },
    vigilaSilencio: (options) => watchSilence(services.clock, options),
  };
}
