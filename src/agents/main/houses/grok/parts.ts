// What the parts of a Grok provider hand to each other. A provider is one private home folder with its own program.
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import type { Stats } from 'node:fs';
import type { GrokStatus, GrokUsage, ModelEntry } from '../../../../accounts/records.ts';
import type { Environment, Services } from '../../../../base/main/services.ts';
import type { GrokDeviceAuth, GrokUpdateResult, RunResult } from '../../../records.ts';
import type { MacServer } from '../../codex/records.ts';
import type { Processes } from '../../processes/index.ts';

export interface GrokPorts {
  services: Pick<Services, 'fs' | 'clock' | 'https' | 'openHttps' | 'spawn' | 'platform' | 'endpoints' | 'folders'>;
  processes: Pick<Processes, 'spawn' | 'killTree'>;
  /** The owner's Mac tools; nothing on any other computer. */
  macServer(): MacServer | null | undefined;
}

/** The folders and files of one provider, and the environments of its children. */
export interface GrokHome {
  runtimeDir: string;
  userDataDir: string;
  /** The folder above each private one. From there down, nobody else may be able to write. */
  trustedRoot: string;
  binDir: string;
  bin: string;
  /** The HOME of every child. */
  home: string;
  grokHome: string;
  authFile: string;
  binaryStampFile: string;
  tmpDir: string;
  downloads: string;
  env(extra?: Environment): Environment;
  installerEnv(): Environment;
}

export interface PrivateFiles {
  /** Makes the folder, or makes it the owner's alone. Throws. */
  _privateDir(folder: string): void;
  /** Whether nobody else can write anywhere between the trusted root and the folder. */
  _safeExistingDir(folder: string): boolean;
  _writePrivateFile(file: string, content: string | Uint8Array): void;
  readPrivateFile(file: string, maxSize?: number): Buffer;
}

export interface TrustedBinary {
  stat: Stats;
  realPath: string;
  /** SHA-256. */
  digest: string;
}

/** A private link to the trusted program. Replacing the program never touches what runs from it. */
export interface GrokLaunch {
  command: string;
  stat: Stats;
  cleanup(): void;
}

export type OnStage = (text: string) => void;
export type OnChild = (child: ChildProcess) => void;

export type InstallResult =
  | { aborted: true }
  | {
      installed: true;
      bin: string;
      version: string;
      adopted?: true;
      changed?: boolean;
      before?: string;
      after?: string;
    };

/** The program: whether it may run, its installation and its updates. Reading it never holds up the main loop. */
export interface GrokBinary {
  installed(): Promise<boolean>;
  /** Makes a launch. Null when the program may not run. */
  _trustedLaunch(): Promise<GrokLaunch | null>;
  /** Checks the link right after the start of a child. Kills that and throws when the link has changed. */
  _validateSpawnedLaunch(launch: GrokLaunch, child: ChildProcess, label: string): void;
  /**
   * Makes a turn's launch, under the process's one lock. Repairs the trust if another provider replaced the program.
   */
  turnLaunch(): Promise<GrokLaunch | null>;
  ensureInstalled(onStage?: OnStage, onChild?: OnChild, isAborted?: () => boolean): Promise<InstallResult>;
  update(onStage?: OnStage): Promise<GrokUpdateResult>;
  /** Whether a turn has the owner's Mac tools. */
  _aseguraMac(): boolean;
}

export interface ExecOptions {
  cwd?: string;
  env?: Environment;
  input?: string;
  timeoutMs?: number;
  idleTimeoutMs?: number;
  onChild?: OnChild;
  onOutput?(stream: 'stdout' | 'stderr', text: string): void;
  spawnOptions?: SpawnOptions;
  trustedLaunch?: GrokLaunch;
  /** Hears each of a turn's events whole. With it, only what is read later is kept of them. */
  compactStream?(line: string): void;
  /** Whether the turn has told its end. Its silence is then that of a program that does not exit. */
  isOver?(): boolean;
}

export interface Finished {
  stdout: string;
  stderr: string;
  code: number;
  signal: NodeJS.Signals | null;
  child: ChildProcess;
}

/** Every child of a provider goes through it. `bin` starts from a trusted launch only. */
export type GrokExec = (command: string, args: string[], options?: ExecOptions) => Promise<Finished>;

export interface GrokTurn {
  prompt: string;
  cwd?: string;
  /** The model's id, with or without its prefix. */
  modelId: string;
  effort: string;
  readOnly: boolean;
  rules: string;
  onChild: OnChild;
  /** Hears how far an installation is that it needs first, and an empty text once the program is there. */
  onStage?: OnStage;
  isAborted(): boolean;
  onActivity(): void;
  /** Hears the hashes of directives that the agent has only read. */
  onQuoted(hashes: string[]): void;
}

/** `RunResult` without what the driver adds. Rejects with an error that carries the same members. */
export type GrokTurnResult = Pick<
  RunResult,
  'text' | 'tokens' | 'actions' | 'hadAction' | 'safeToReplay' | 'aborted'
> & { modelObserved?: string | null; modelObservations?: string[]; modelEvidence?: string };

export interface GrokSignIn {
  /** Never rejects. */
  authInfo(): Promise<GrokStatus>;
  login(onStage?: OnStage, onDeviceAuth?: (auth: GrokDeviceAuth) => void): Promise<GrokStatus>;
  setApiKey(key: string, onStage?: OnStage): Promise<GrokStatus>;
  logout(): Promise<GrokStatus>;
  /** A leased account's whole sign-in file, as text or as a JSON value. */
  writeAuthFile(contents: unknown): void;
  removeAuthFile(): void;
}

/** None of them rejects. */
export interface GrokFigures {
  usage(): Promise<GrokUsage>;
  models(): Promise<ModelEntry[]>;
}

export interface GrokProvider extends GrokBinary, GrokSignIn, GrokFigures {
  readonly home: GrokHome;
  run(turn: GrokTurn): Promise<GrokTurnResult>;
}
