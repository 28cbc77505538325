// The one way to start, watch and end the child processes of agent work.
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { subscriptionSpawnEnv } from '../../../accounts/main/credential-env.ts';
import { subscriptionProviderForCommand } from '../../../accounts/main/turn-scope.ts';
import { randomHex } from '../../../base/ids.ts';
import type { Environment } from '../../../base/main/services.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { killRegisteredRuns } from '../running-turns.ts';
import { createWorkingFolders, type WorkingFolders } from '../working-folder/index.ts';
import { type ExecCallback, type ExecOptions, reportOutput } from './command-output.ts';
import { createGroups, whenEnded } from './groups.ts';
import { whenOutputIsHeld } from './held-output.ts';
import { createLeftBehind, type LeftBehind } from './left-behind.ts';
import { createOomMark } from './out-of-memory.ts';
import { RUN_MARK } from './process-table.ts';

export interface Processes extends Pick<LeftBehind, 'endLeftBehind'> {
  /** The children of `spawn` and `exec` that have not exited. */
  readonly liveProcs: ReadonlySet<ChildProcess>;
  /** Whoever holds a folder there has its children started in that very folder. */
  workingFolders: WorkingFolders;
  /**
   * Starts a child, with the credential held for the command's provider. One that cannot start either throws, or has no
   * id and reports 'error'. Any other reports 'close' within seconds of its exit, with all that it printed: what it
   * started and still holds its output is stopped.
   */
  spawn(command: string, args?: string[], options?: SpawnOptions): ChildProcess;
  spawn(command: string, options: SpawnOptions): ChildProcess;
  /**
   * Runs a shell command line, in a group of its own and without input. It gets no credential. What it leaves running
   * in the background, such as a server, goes on, until the application quits if it still holds the output.
   */
  exec(line: string, options: ExecOptions, done: ExecCallback): ChildProcess;
  /** Starts an installer or an updater, which must outlive `killAllRuns`. */
  spawnUntracked(command: string, args: string[], options?: SpawnOptions): ChildProcess;
  /** Sends SIGKILL unless told: to a `detached` child's group, also after its own exit; to any other child alone. */
  killTree(child: ChildProcess, signal?: NodeJS.Signals): void;
  /** TERM at once. 2 s later whatever is left of the group gets KILL, and the child's pipes are closed. */
  segadoInmediato(child: ChildProcess): void;
  /**
   * Ends every run and every wait for a slot at a quit, with the two seconds of a stop. Settles as soon as all are
   * gone. Called again, it also ends what has started meanwhile.
   */
  endAllRuns(): Promise<void>;
  /** The same without the two seconds: the application exits next, and leaves nothing to a timer. */
  killAllRuns(): void;
  /** Kills every tracked child that starts from now on: the quit can no longer be cancelled. */
  refuseNewChildren(): void;
}

export interface ProcessPorts {
  /** The whole environment of a compatible house's child, checked once more. Throws when it must not start. */
  entornoFinalCompat(env: Environment): Environment;
}

const ignore = () => {};

export function createProcesses(context: MainContext, ports: ProcessPorts): Processes {
  const { services, modes } = context;
  const liveProcs = new Set<ChildProcess>();
  /** The children whose output has not closed: what a command left in the background holds it. */
  const unclosed = new Set<ChildProcess>();
  const workingFolders = createWorkingFolders(services);
  const groups = createGroups(services);
  const oomAgente = createOomMark(services);
  const leftBehind = createLeftBehind(context);
  let quitting = false;

  function environmentFor(command: string, given: Environment | undefined): Environment {
    if (given?.ZUV_CASA_COMPAT) return ports.entornoFinalCompat(given);
    return subscriptionSpawnEnv(subscriptionProviderForCommand(command), given ?? services.env, modes);
  }

  function spawnUntracked(command: string, args: string[], options: SpawnOptions = {}): ChildProcess {
    const child = workingFolders.spawn(command, args, { ...options, env: options.env ?? services.env });
    // Unheard, a failed start or a write to a child that is gone would end the application.
    child.on('error', ignore);
    child.stdin?.on('error', ignore);
    if (options.detached) groups.adopt(child);
    return child;
  }

  function startTracked(command: string, args: string[], options: SpawnOptions): ChildProcess {
    const mark = randomHex(8);
    const child = spawnUntracked(command, args, {
      ...options,
      env: { ...(options.env ?? services.env), [RUN_MARK]: mark },
    });
    liveProcs.add(child);
    whenEnded(child, () => liveProcs.delete(child));
    unclosed.add(child);
    child.once('close', () => unclosed.delete(child));
    leftBehind.note(child, mark);
    oomAgente(child);
    if (quitting) groups.killTree(child);
    return child;
  }

  function spawn(command: string, args: string[] | SpawnOptions = [], options: SpawnOptions = {}): ChildProcess {
    if (!Array.isArray(args)) return spawn(command, [], args);
    const child = startTracked(command, args, { ...options, env: environmentFor(command, options.env) });
    whenOutputIsHeld(services.clock, child, () => groups.collect(child));
    return child;
  }

  return {
    liveProcs,
    workingFolders,
    spawn,
    exec(line, { cwd, env, shell, ...limits }, done) {
      const stdio: SpawnOptions['stdio'] = ['ignore', 'pipe', 'pipe'];
      const child = startTracked(line, [], { cwd, env, shell: shell ?? true, detached: true, stdio });
      reportOutput(services.clock, { line, child, stop: () => groups.segadoInmediato(child), ...limits }, done);
      return child;
    },
    spawnUntracked,
    killTree: groups.killTree,
    segadoInmediato: groups.segadoInmediato,
    async endAllRuns() {
      killRegisteredRuns();
      await groups.end(unclosed);
    },
    killAllRuns() {
      killRegisteredRuns();
      for (const child of unclosed) groups.killTree(child);
      liveProcs.clear();
      groups.finishStops();
    },
    endLeftBehind: leftBehind.endLeftBehind,
    refuseNewChildren() {
      quitting = true;
    },
  };
}
