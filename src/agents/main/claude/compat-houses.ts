// Kimi, GLM, Qwen and MiniMax run on the Claude CLI. This is what the driver asks of whoever knows those houses.
import type { ModelId, Provider, ProviderCredential } from '../../../accounts/records.ts';
import type { Environment } from '../../../base/main/services.ts';

export interface CompatModel {
  provider: Provider;
  /** The house's own id of the model: without the prefix. */
  id: string;
  name: string;
  maker: string;
  /** Whether the house takes `--effort`. */
  effort: boolean;
}

export interface RenewerOptions {
  /** The credential whose key the file holds. */
  inicial: ProviderCredential;
  /** Leases that very account afresh; nothing when the turn no longer wants it. */
  pide(accountId: string): Promise<ProviderCredential | null>;
  escribe(key: string): void;
  borra(): void;
}

export interface KeyRenewer {
  /** Renews the key when it is about to expire. */
  tic(): Promise<unknown> | undefined;
  /** Calls `borra` once a renewal in flight has settled. */
  cierra(): Promise<void>;
  cerrado(): boolean;
}

/** The functions that take a credential or a path throw their own code when it does not fit the house. */
export interface CompatHouses {
  /** Null for the model of any other house; nothing else here is then called. */
  casaCompat(model: ModelId): CompatModel | null;
  /** Waits until the house's loopback bridge listens, when it has one. Rejects when that cannot listen. */
  listoPuente(house: CompatModel): Promise<void>;
  baseAnthropic(provider: Provider, credential: ProviderCredential): string;
  tokenCompat(credential: ProviderCredential): string;
  /** The child's sealed environment. */
  entornoCompat(baseEnv: Environment, house: CompatModel, base: string): Environment;
  /** The text for `--settings`. */
  ajustesCompat(tokenFile: string, env: Environment): string;
  renovadorCompat(options: RenewerOptions): KeyRenewer;
  /** Runs `fn` under a lock that is waited for `ms` at most. */
  conCandado<T>(adquiere: () => Promise<() => void>, fn: () => Promise<T>, ms: number): Promise<T>;
}
