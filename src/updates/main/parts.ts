// What the parts of this folder share. They are made in this order, and each knows only those before it.
import type { Processes } from '../../agents/main/processes/index.ts';
import type { MemoryPressure } from '../../agents/main/slots/pressure.ts';
import type { Output } from '../../base/main/output.ts';
import type { MainContext } from '../../bridge/main/context.ts';

export const BUNDLE_NAME = 'Telvano.app';
/** The name of earlier installations. */
export const LEGACY_BUNDLE_NAME = 'ZUV.app';

export interface UpdatePorts {
  processes: Pick<Processes, 'spawnUntracked' | 'killAllRuns' | 'liveProcs'>;
  pressure: Pick<MemoryPressure, 'presionMemoria'>;
  /** Whether the page does not respond, or has lost its process. */
  isPageHung(): boolean;
  /** False while the board's folder still lacks something that the page has saved. */
  _kbDirAlDia(): Promise<boolean>;
  /** Waits for every store's last writes. False when something could not be kept. */
  keepWork(): Promise<boolean>;
  /** Notes that the turns that end now are cut by the application, not by the user. */
  noteLeaving(): void;
}

export interface PendingUpdate {
  /** The staged bundle. */
  newApp: string;
  /** The installed one. */
  cur: string;
  version: string;
}

/** What this process knows of its update. It ends with the process. */
export interface UpdateState {
  _pendingUpdate: PendingUpdate | null;
  /** A check is under way. */
  _updating: boolean;
  /** The swap script has been started: the stage folder is its own from then on. */
  _swapStaged: boolean;
  _swapStagedAt: number;
  _swapHelperPid: number;
}

/** Runs one of the system's tools beside this process. Never rejects: undefined when it could not start. */
export type RunTool = (program: string, args: string[], timeoutMs: number) => Promise<Output | undefined>;

export interface UpdateBase {
  context: MainContext;
  ports: UpdatePorts;
  state: UpdateState;
  runTool: RunTool;
}

export interface Bundles {
  /** The installed bundle of this process; empty when it does not run from one of ours. */
  appBundlePath(): string;
  /** Whether the folder that holds the bundle takes new entries from this process. */
  bundleWritable(cur: string): boolean;
  /** Its `CFBundleShortVersionString`; empty when it cannot be read. */
  versionOf(bundle: string): Promise<string>;
  /** Whether this is our own signed bundle, whole, and of exactly this version. Never rejects. */
  validateBundle(appPath: string, expectVersion: string): Promise<boolean>;
}

export interface FailRecord {
  version: string;
  n: number;
  /** When the first of them came. */
  since: number;
  /** The last of them came from a full disk. */
  lacksRoom: boolean;
}

/** Which installations have failed. None of these ever throws. */
export interface Failures {
  /** Counts a failure: of the pending update, unless another version is named. */
  noteApplyFailure(version?: string, reason?: { lacksRoom: boolean }): void;
  /** False when it could not be noted that an installation begins. */
  noteApplyAttempt(version: string): boolean;
  forgetApplyAttempt(): void;
  applyFailRecord(): FailRecord | null;
  clearApplyFailuresIfLanded(): Promise<void>;
  checkStrandedUpdate(): Promise<void>;
}

export interface Swap {
  /**
   * Whether the pending update may be installed: proved again, and newer than what is installed. It may take a minute;
   * the next `stageUpdateSwap` then takes none. A refusal counts as a failure.
   */
  proveUpdate(): Promise<boolean>;
  /**
   * True once the swap script waits for the end of this process; with `reopen` it then opens the application. `mayLeave`
   * has the last word, right before the script starts, unless the user quits meanwhile.
   */
  stageUpdateSwap(reopen: boolean, mayLeave?: () => Promise<boolean>): Promise<boolean>;
}

export interface AutoApply {
  scheduleAutoApply(): void;
}

export interface UpdateCheck {
  checkVpsUpdate(): Promise<void>;
  /** The same, but later when memory is short. */
  checkWhenCalm(options?: { isPeriodic?: boolean }): void;
}
