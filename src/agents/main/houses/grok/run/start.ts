// The one way to start a child of a Grok provider. It leads a process group of its own.
import type { ChildProcess } from 'node:child_process';
import { whenEnded } from '../../../processes/groups.ts';
import type { ExecOptions, GrokBinary, GrokHome, GrokLaunch, GrokPorts } from '../parts.ts';

type StartOptions = Pick<ExecOptions, 'cwd' | 'env' | 'spawnOptions'>;

export function createStart({ processes }: GrokPorts, home: GrokHome, binary: GrokBinary) {
  function start(command: string, args: string[], options: StartOptions = {}): ChildProcess {
    const { cwd = home.home, env = home.env(), spawnOptions } = options;
    return processes.spawn(command, args, {
      ...{ cwd, env, stdio: 'pipe', windowsHide: true, detached: true },
      ...spawnOptions,
    });
  }

  /** Starts a launch. The link goes with the child, or at once when none is left running. */
  function startLaunch(launch: GrokLaunch, label: string, args: string[], options?: StartOptions): ChildProcess {
    try {
      const child = start(launch.command, args, options);
      whenEnded(child, launch.cleanup);
      binary._validateSpawnedLaunch(launch, child, label);
      return child;
    } catch (failure) {
      launch.cleanup();
      throw failure;
    }
  }

  return { start, startLaunch };
}
