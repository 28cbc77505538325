// What the parts of web mode ask of each other in the main process.
import type { Server } from 'node:http';
import type { Services } from '../../base/main/services.ts';
import type {
  AuthAttempt,
  CommandResult,
  InterruptedExecution,
  PageCapture,
  PageSnapshot,
  UnconfirmedInput,
  WebCommand,
} from '../records.ts';

/** Who the authenticator says has signed in, until when (in seconds). */
export interface Claim {
  uid: string | number;
  exp: number;
}

/** Throws when the tab that asked has lost control meanwhile. */
export type Guard = () => void;

/** An answer of the host, which reaches the browser with its fields as they are. */
export type HostAnswer = Record<string, unknown>;

export interface UploadedDocument {
  name: string;
  type: string;
  node: string;
  context: string;
  bytes: Buffer;
}

/** The page, and what waits beside it for the user. */
export type WorkerState = PageCapture & Pick<PageSnapshot, 'native' | 'auth' | 'links' | 'menu'>;

/** What the application shows on a desktop, and the browser in its place: the snapshot's fields beside the page. */
export interface Desk {
  state(): Pick<PageSnapshot, 'native' | 'links' | 'menu'>;
  /** Fails when the action cannot be done, before anything is written down. `context` is that of the page now. */
  validate(action: HostAnswer, command: WebCommand, context: string): Promise<unknown>;
  perform(action: HostAnswer): Promise<HostAnswer>;
  /** Ends every question as if the user had cancelled it. */
  dismiss(): void;
}

/** A provider's sign-in that runs here while its user stands elsewhere. */
export interface AuthBroker {
  /** What the browser shows of it. */
  state(): AuthAttempt | null;
  /** Throws when the attempt is over, or takes no such code. */
  validate(id: unknown, code?: unknown): void;
  input(id: string, code: string): Promise<void>;
  cancel(id: string): Promise<void>;
  close(): void;
}

/** An open file that never changes. */
export interface ReadyBackup {
  /** The caller closes it. */
  fd: number;
  size: number;
  name: string;
  /** Lets the file go. To be called when the download has ended, however it did. */
  release(): void;
}

/** A whole copy of data root, profile and page storage, as one file for the browser. */
export interface Backups {
  /**
   * Makes a backup, and answers the id of `/backup/ID`. Fails with the user's sentence. It may take minutes, and begins
   * behind the input in hand: no input may wait for it.
   */
  prepare(): Promise<string>;
  /** Whether a backup can still be fetched. The next one takes its room, even if that fails. */
  has(id: string): boolean;
  /** Opens a backup. Nothing for one that nobody has fetched within the hour. */
  open(id: string): ReadyBackup | undefined;
  /** Ends a backup in the making, with the server. */
  close(): void;
}

/**
 * What the gateway asks of the application. An `HttpFailure` is answered as it is; the text of any other error reaches
 * the browser only where an input has failed.
 */
export interface GatewayHost {
  /** Whether the page can be reached. */
  ready(): boolean;
  /** Checks a sign-in. Null for a wrong login or password. */
  authenticate(login: string, password: string): Promise<Claim | null>;
  /** Copies the page. `held`: the tokens of the images that the gateway has. */
  snapshot(held: string[]): Promise<WorkerState>;
  /** Fails when the input cannot act, before anything is written down. */
  validateTarget(command: WebCommand): Promise<unknown>;
  /** Has the input act, and saves nothing yet. */
  dispatch(command: WebCommand, guard: Guard): Promise<CommandResult>;
  /** Saves what has come of the inputs since the last time. Resolves once all of it is on disk. */
  save(): Promise<Partial<CommandResult>>;
  validateNative(action: HostAnswer, command: WebCommand): Promise<unknown>;
  /** Does something beside the page. It goes without a guard only for a list of a folder. */
  native(action: HostAnswer, guard?: Guard): Promise<HostAnswer>;
  validateUpload(upload: Omit<UploadedDocument, 'bytes'>): Promise<unknown>;
  upload(upload: UploadedDocument, guard: Guard): Promise<HostAnswer>;
  viewport(size: { width: number; height: number }): Promise<HostAnswer>;
  /** Ends an open press and an open drag. */
  cancelGestures(): Promise<unknown>;
  /** Stops all agents and loops. */
  stop(): Promise<HostAnswer>;
  /** Called when an effect has taken too long, or a gesture could not be ended. */
  onEffectTimeout(): void;
  recovery(): InterruptedExecution[];
  /** Makes sure that nothing is at work. Fails with the user's sentence while something is. */
  prepareRecovery(): Promise<void>;
  authorizeRecovery(reqIds: string[]): Promise<void>;
  /** Ends the process, so that its supervisor starts it again. */
  restartRecovery(): void;
}

export interface GatewayOptions {
  services: Pick<Services, 'fs' | 'clock' | 'platform' | 'folders'>;
  /** The https address at which browsers find it. */
  origin: string;
  /** The one user who may sign in. */
  ownerUid: string;
  /** The gateway's own folder in the profile. */
  directory: string;
  /** Files below these may be shown and downloaded. */
  roots: string[];
  /** Whether a client's address is taken from the reverse proxy. */
  trustedLoopbackProxy: boolean;
  backups: Pick<Backups, 'open' | 'close'>;
  host: GatewayHost;
  logError(line: string): void;
}

export interface Gateway {
  /** The server, which does not listen yet. */
  server: Server;
  journal: Journal;
  /** Makes an address for a file that the application hands to the browser. Throws when it may not be served. */
  resourceFor(file: string): string;
  readonly epoch: string;
  resetEpoch(): string;
  close(): void;
}

export interface StoredInput {
  status: 'pending' | 'committed' | 'reviewed';
  result: unknown;
  seq: number;
}

/** An input in hand: its checks, which leave no trace when they fail, and what it does. */
export interface InputSteps<Result> {
  validate(input: WebCommand): Promise<unknown>;
  /**
   * Does what the input is for. A `CalledOff` says that it has not begun. Whatever else it throws is for the user to
   * look into.
   */
  act(input: WebCommand): Promise<Result>;
  /** Saves what has come of it. Comes once, after the last of several, and adds to its result. */
  save?(): Promise<Partial<Result>>;
}

/** Each input acts once, whatever is lost on the way. All of its work runs one after another. */
export interface Journal {
  epoch: string;
  /** Does an input. Repeats are answered with what the first one has brought about. */
  execute<Result>(client: string, command: WebCommand, steps: InputSteps<Result>): Promise<Result>;
  /**
   * Does what the user did in one go. Ends before the first input that is refused, with the results of those before it.
   */
  executeAll<Result>(client: string, commands: WebCommand[], steps: InputSteps<Result>): Promise<Result[]>;
  /** Does an upload or an answer to a dialog, told as a command with the event "native" or "upload". */
  executeOperation<Result>(client: string, operation: WebCommand, steps: InputSteps<Result>): Promise<Result>;
  /** Notes that the user has looked at what came of an input. */
  reconcile(key: string, guard: Guard): Promise<void>;
  /** Runs `work` after everything before it. */
  observe<Result>(work: () => Result | Promise<Result>): Promise<Result>;
  /** Waits for `work`. Ends the process by `onTimeout` when it takes too long. */
  deadline<Result>(work: Promise<Result>): Promise<Result>;
  hasPending(): boolean;
  /** The inputs that wait for a review, without those whose effect still runs. */
  reviewPending(): UnconfirmedInput[];
  status(client: string, id: string): StoredInput | null;
  /** The number of the client's next input. */
  next(client: string): number;
}

/** The page's capture and dispatch, reached from here. Every failure has the page's own message. */
export interface BridgeHost {
  readonly ready: boolean;
  install(): Promise<void>;
  invalidate(): void;
  snapshot(context: string, have: string[]): Promise<PageCapture>;
  mark(context: string): Promise<Pick<CommandResult, 'revision' | 'edited'>>;
  validate(command: WebCommand, context: string): Promise<unknown>;
  dispatch(command: WebCommand, context: string, guard?: Guard): Promise<DispatchResult>;
  validateFiles(target: { node: string; context: string }, context: string): Promise<unknown>;
  prepareFiles(target: { node: string; context: string; ticket: string }): Promise<unknown>;
  /** What an editor holds. `attachments`: the pictures and files in it. */
  editorState(node: string): Promise<{ node: string; version: number | null; attachments: string[] }>;
  cancelGestures(): Promise<unknown>;
}

interface DispatchResult extends Pick<CommandResult, 'revision' | 'editorVersion' | 'prevented'> {
  dispatched?: true;
  /** Set for the release of a key for a view that is gone. */
  released?: true;
}
