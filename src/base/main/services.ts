import type { spawn, spawnSync } from 'node:child_process';
import type * as nodeFs from 'node:fs';
import type { Clock } from '../clock.ts';
import type { HttpsClient, HttpsOpener } from './https.ts';

export type FileSystem = typeof nodeFs;

export type Environment = Record<string, string | undefined>;

export interface StandardFolders {
  home: string;
  /** The home that the system records for this account, when known. Only compared with `home`, never opened. */
  accountHome?: string;
  appData: string;
  documents: string;
  temp: string;
  /** The built application: scripts, page, fonts. */
  application: string;
}

export type Disk = Pick<Services, 'fs' | 'platform'>;

/** Addresses outside this computer. A feature adds its own when it lands. */
export interface Endpoints {
  xaiConsole: string;
  /** The origins of Grok's services, without a closing slash. */
  xaiWeb: string;
  xaiAccounts: string;
  xaiAuth: string;
  xaiApi: string;
  /** Where a first installation finds the Grok CLI when `xaiWeb` cannot be read. */
  xaiMirror: string;
  nodeReleases: string;
  /** The folder of Meta's installer script; empty when this installation names none. */
  museInstaller: string;
  /** The SHA-256 of each version of that script that was reviewed. No other ever runs. */
  museInstallerDigests: string[];
  anthropicApi: string;
  anthropicConsole: string;
  /** The public origin of the accounts service, where its web panel is too. */
  accountsService: string;
  /** Where people buy the product; empty when this installation names none. */
  website: string;
  /** The origin of the service through which users share; empty when this installation names none. */
  shareService: string;
  /** The public address of the Telegram bot; empty when this installation names none. */
  telegramBot: string;
}

/** How this installation signs in to the service for sharing. Each is empty when it is not set. */
export interface ShareSignIn {
  email: string;
  uid: string;
  key: string;
}

/** Where browsers find an application that runs on a server, and who may come in. */
export interface WebServer {
  /** The origin that browsers see, that of the reverse proxy. */
  origin: string;
  port: number;
  /** The number of the system's user that owns the installation. */
  ownerUid: string;
  /** The file of the owner's sign-in; empty for its usual place in the profile. */
  ownerFile: string;
  /** The pages where people allow a provider's program to sign in: origins with their paths. */
  authorizationRoutes: Record<'claude' | 'codex', string[]>;
}

/** Where a packaged copy finds its next version, and how it knows it. Each is empty when this installation names none. */
export interface UpdateSource {
  /** The host that serves manifest and archive, on port 8080. */
  host: string;
  /** The publisher's public key, as PEM. */
  key: string;
  bundleId: string;
  /** The SHA-1 of the certificate that signs the builds, in lower-case hexadecimal digits. */
  signingLeaf: string;
  /** Where people fetch a copy by hand. */
  downloadPage: string;
  /** The name under which macOS runs the updater that lives outside the application. */
  agentLabel: string;
}

/** What the setup of a server leaves there for agents that also work on its owner's Mac. */
export interface MacPlaces {
  /** The tools that Claude Code gets from the system's administrator. */
  managedTools: string;
  /** The folder for notes of who has ordered what on the Mac. */
  orders: string;
  /** Where the connector listens: for what is to end on the Mac, and for files. */
  cancelSocket: string;
  fileSocket: string;
}

/** The computer's size, its processes other than this one, and what its setup has left. */
export interface Machine {
  /** Logical processors; 0 when unknown. */
  cores: number;
  /** The size of the memory in bytes. */
  totalMemory: number;
  /** Where Linux keeps its figures on memory: those of the system, and those of control groups. */
  memoryCounters: { proc: string; sys: string };
  ownersMac: MacPlaces;
  /** Signals a process, or with a negative id its group. Throws when there is none; signal 0 only asks that. */
  kill(pid: number, signal: NodeJS.Signals | 0): void;
  setPriority(pid: number, priority: number): void;
}

/** Everything outside the main process. Wired once in `app`; tests pass their own. */
export interface Services {
  clock: Clock;
  fs: FileSystem;
  /** The bare process starter. Agent work goes through the tracked one of `agents`. */
  spawn: typeof spawn;
  /** Runs a tool that answers at once, where one uninterrupted step needs its answer. For nothing else. */
  spawnSync: typeof spawnSync;
  https: HttpsClient;
  openHttps: HttpsOpener;
  /** Opens plain HTTP to the host of `updates`, too: what comes from there counts only once it is verified. */
  openUpdates: HttpsOpener;
  env: Environment;
  platform: NodeJS.Platform;
  machine: Machine;
  folders: StandardFolders;
  endpoints: Endpoints;
  shareSignIn: ShareSignIn;
  webServer: WebServer;
  updates: UpdateSource;
  /** Whether the application is a macOS bundle. What it ships then lies beside the folder of the built application. */
  packaged: boolean;
  /** The running program's own file. */
  executable: string;
  version: string;
}
