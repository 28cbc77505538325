import type { ChildProcess, SpawnOptions } from 'node:child_process';
import type { Environment } from '../../base/main/services.ts';

export interface DictationPorts {
  /** The tracked children, which end with the application. */
  processes: {
    spawn(command: string, args: string[], options: SpawnOptions): ChildProcess;
    /** KILL for the child's group. */
    killTree(child: ChildProcess): void;
    /** TERM for the child's group, and later KILL for what is left of it. */
    segadoInmediato(child: ChildProcess): void;
  };
  claudeSpawnEnv(): Environment;
}
