// Providers, their accounts, sign-ins, usage and models. `accounts` writes all of it, unless a field says otherwise.

/**
 * A model's id. Its prefix names the provider: "claude", "grok:", "kimi:", "glm:", "qwen:", "minimax:", "meta:". Codex
 * ids have none. "gemini:" and "opencode:" are retired and refused.
 */
export type ModelId = string;

/** A provider whose credentials the accounts service may lease. */
export type Provider = 'claude' | 'codex' | 'grok' | 'kimi' | 'glm' | 'meta' | 'qwen' | 'minimax';

/** The providers with a CLI of their own that the application signs in and keeps up to date. */
export type CliHouse = Extract<Provider, 'claude' | 'codex' | 'grok'>;

/** One row of a model list. `agents` writes the rows that the Grok and Muse CLIs report. */
export interface ModelEntry {
  id: ModelId;
  /** Absent in the list of a Grok subscription: the page derives one. */
  name?: string;
  default?: boolean;
}

/** A lease of one account. A secret: it never leaves the main process, the page gets a `SafeCredentialView`. */
export interface ProviderCredential {
  access_token: string;
  provider: Provider;
  /** Digits as text; empty when the service named no account. */
  account_id: string;
  email: string;
  /** As the service sent them. `account_id`, `email` and `cli_env` are their normal form. */
  account?: { id?: number | string; email?: string };
  env?: Record<string, string>;
  /** Variables for the CLI. A child gets them only through `subscriptionEnvForProvider`. */
  cli_env: Record<string, string>;
  /** A whole file that the CLI reads by itself (Grok, Meta), as text or as a JSON value in the CLI's own format. */
  cli_file?: { path: string; contents: unknown };
  /** What the CLI must send; Codex needs `chatgpt-account-id`. */
  headers?: Record<string, string>;
  api_base?: string;
  /** Seconds or milliseconds since the epoch: read `_zuvExpiresAt` instead. */
  expires_at?: number;
  /** Seconds of life that were left when the service answered. */
  expires_in?: number;
  /** Added by the lease, in milliseconds. The credential is fresh while this is more than 60 s away. */
  _zuvExpiresAt: number;
  /** Added by the lease from `expires_in`: the expiry on this computer's clock, however wrong that clock is. */
  _zuvCaducaLocal?: number;
}

/** A credential in its normal form, before a lease has stamped its life on it. */
export type NormalizedCredential = Omit<ProviderCredential, '_zuvExpiresAt' | '_zuvCaducaLocal'>;

/** All that the page may know of a credential. */
export interface SafeCredentialView {
  provider: string;
  accountId: string;
  email: string;
  /** Both as the service gave them; 0 when it did not. */
  expiresAt: number;
  expiresIn: number;
  /** It holds a token, variables or a file. */
  available: boolean;
}

/** Written by the accounts service. */
export interface SubscriptionAccount {
  /** Above 0 and unique in its listing. */
  id: number;
  /** Compared in lower case. May name a provider that the application does not know. */
  provider: string;
  /** Only "conectada", in any case, is usable. */
  status: string;
  /** A paused account is never chosen. */
  paused: boolean;
}

export interface ProviderCounts {
  connected: number;
  total: number;
  paused: number;
}

/** The service's answer to `connect`. */
export interface AccountListing {
  /** The accounts, in the user's order of preference. The only field that is validated. */
  accounts: SubscriptionAccount[];
  connected?: boolean;
  providers?: Record<string, Partial<ProviderCounts>>;
  /** Seconds since the epoch. */
  checked_at?: number;
}

/** The settings of the accounts service without the key. The service is on when both flags are true. */
export interface SubscriptionsSafeState {
  enabled: boolean;
  /** A key is stored. */
  configured: boolean;
  /** When a key was last accepted, in milliseconds; 0 for never. */
  connectedAt: number;
}

/** A listing reduced to counts. */
export interface ConnectionSummary {
  connected: boolean;
  providers: Partial<Record<Provider, ProviderCounts>>;
  /** Milliseconds since the epoch. */
  checkedAt: number;
}

export interface SignInStatus {
  loggedIn: boolean;
  /** Empty when unknown. */
  email: string;
  /** The program calls it signed in, but the provider has refused that sign-in since. */
  refused?: true;
  /** Nobody has a subscription here: a key in the user's environment pays for each run. */
  paidByKey?: true;
  /** The program said neither yes nor no: it hangs, breaks off or is away for its update. */
  unknown?: true;
}

/** Written by `agents`, from the Grok CLI's own files. */
export interface GrokStatus extends SignInStatus {
  /** A trusted program is in place. */
  installed: boolean;
  userId: string;
  authMode: 'oidc' | 'api_key' | '';
}

export interface AuthInfo {
  claude: SignInStatus;
  codex: SignInStatus;
  /** Absent until the first reading. */
  grok?: GrokStatus;
}

/** Whole percents used, and the ISO times at which the windows start again. Null is unknown, never 0. */
export interface UsageWindows {
  session: number | null;
  weekly: number | null;
  /** For Claude, `agents` also sets these two when a run reports a rate limit. */
  sessionReset: string | null;
  weeklyReset: string | null;
}

export interface ClaudeUsage extends UsageWindows {
  /** The models whose own limit is used up, by display name. */
  capped: { name: string; resets: string | null }[];
}

/** Read by `agents` from the Grok CLI. The two percents add up to 100. */
export type GrokUsage =
  | { available: false }
  | { available: true; usedPercent: number; remainingPercent: number; tier: string; periodEnd: string };

/** What sending a window of each conversation saved against sending it whole. `turns` reports the estimates. */
export interface TokenSavings {
  /** A whole number from 0 to 99. */
  pct: number;
  /** Both absent when the store cannot be read. */
  wouldTokens?: number;
  sentTokens?: number;
}

/** Built from caches alone: it never waits for the network. */
export interface UsageSnapshot {
  /** Null while nothing is known. */
  claude: ClaudeUsage | null;
  openai: UsageWindows | null;
  grok: GrokUsage;
  /** The alert that tokens are going fast is on. */
  burn: boolean;
  savings: TokenSavings;
}
