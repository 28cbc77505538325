// What the accounts need of code that they cannot import. The start-up file fills these.
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import type { Answer } from '../../base/answer.ts';
import type { Environment } from '../../base/main/services.ts';
import type { CliHouse, GrokStatus, GrokUsage, ModelEntry, ProviderCredential } from '../records.ts';

export type StageListener = (text: string) => void;

/** Starting, installing and updating the CLIs. Filled by `agents`. */
export interface AgentClis {
  /** The tracked starter: it adds a held credential, and the child ends with all other agent work. May throw. */
  spawn(command: string, args: string[], options: SpawnOptions): ChildProcess;
  /** TERM at once, KILL 2 s later unless the child has exited. */
  segadoInmediato(child: ChildProcess): void;
  /** The house's CLI is being rewritten, so a question that fails says nothing about its sign-in. */
  hasBarrier(house: CliHouse): boolean;
  /** Waits while an update rewrites the program of the house, and installs one that is missing. Never rejects. */
  esperaActualizacion(house: CliHouse): Promise<void>;
  /** When the house's CLI was last updated or tried, in milliseconds; 0 for never. */
  updatedAt(house: CliHouse): number;
  /** Updates the CLI in the background when the list holds an id never seen before. */
  vigilaIdsNuevos(house: CliHouse, models: ModelEntry[]): void;
  /** Each installs what is missing, and rejects when it cannot. */
  ensureRuntime(onStage?: StageListener): Promise<void>;
  ensureCodex(onStage?: StageListener): Promise<void>;
}

/** What only the Grok CLI knows. Filled by `agents`; none of these fails. */
export interface GrokAccount {
  /** The state of the application's own sign-in. */
  authInfo(): Promise<GrokStatus>;
  usage(): Promise<GrokUsage>;
  /** The account's models: of the leased one while it is held. */
  models(): Promise<ModelEntry[]>;
  /** What the accounts service's Grok subscription lists; empty while the service is not in use. */
  subscriptionModels(): Promise<ModelEntry[]>;
}

export type WebAuthProvider = Exclude<CliHouse, 'grok'>;

/** The program that signs its user in. */
export interface WebAuthSpec {
  bin: string;
  args: string[];
  env: Environment;
  cwd: string;
  /** Whether it has left new credentials. */
  verify(): boolean;
}

export interface WebAuthSteps {
  /** May take minutes, where the program has to be installed first. */
  prepare(): Promise<WebAuthSpec>;
  complete(): Promise<void>;
}

/** Signs in a user whose browser is elsewhere, one provider at a time. Filled by `web`. */
export interface WebSignIn {
  /** Joins one of the same provider that is under way. Never rejects. */
  start(provider: WebAuthProvider, steps: WebAuthSteps): Promise<Answer>;
  /** Ends the provider's sign-in, also while it is still being prepared. */
  stop(provider: WebAuthProvider): void;
}

/** Puts a lease where a CLI reads it, below `baseDir`. Filled by `agents` for Grok and for Meta. */
export interface CredentialInstaller {
  /** Throws when the credential cannot be used; the lease then fails. */
  install(credential: ProviderCredential, baseDir: string): void;
  clear(baseDir: string): void;
}
