import type { Answer, Refusal } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';
import type {
  AuthInfo,
  CliHouse,
  ConnectionSummary,
  ModelEntry,
  ModelId,
  Provider,
  SafeCredentialView,
  SubscriptionsSafeState,
  UsageSnapshot,
} from './records.ts';

declare module '../bridge/channels.ts' {
  interface Invokes {
    /** Whether the application has a session. Makes one from any provider that is signed in. */
    'auth:has'(): boolean;
    /** Who is signed in where, read afresh each time. */
    'auth:info'(): AuthInfo;
    /** The Claude sign-in in the browser. */
    'auth:oauth'(): Answer;
    /** Always refused with "bad_credentials": there is no sign-in by password. */
    'auth:login'(credentials: { username: string; password: string }): Refusal;
    /** False when the session could not be removed. */
    'auth:logout'(): boolean;
    'auth:codex-login'(): Answer<{ email: string }>;
    'auth:codex-login-cancel'(): { ok: true };
    /** False when the sign-in, or the session that rested on it, could not be removed. */
    'auth:codex-logout'(): boolean;

    /** `own`: the application holds a Claude token of its own. */
    'claude:tokenState'(): { ok: true; own: boolean };
    'claude:tokenSetup'(): Answer;
    'claude:tokenSet'(token: string): Answer;
    'claude:tokenForget'(): Answer;

    'subscriptions:state'(): SubscriptionsSafeState;
    /** Rejects when the settings cannot be saved. */
    'subscriptions:set-enabled'(enabled: boolean): SubscriptionsSafeState;
    'subscriptions:set-key'(key: string): Answer<SubscriptionsSafeState>;
    'subscriptions:connect'(): Answer<ConnectionSummary>;
    /** A trial lease, which is neither kept nor installed. */
    'subscriptions:credential'(provider: Provider): Answer<{ credential: SafeCredentialView }>;

    'usage:get'(): UsageSnapshot;

    /** An empty list takes nothing away from the page's own. */
    'codex:models'(): ModelEntry[];
    'claude:models'(): ModelEntry[];
    /** Only a complete, live list is `ok`; anything else means "cannot tell". */
    'models:fresh'(house: CliHouse): { ok: true; ids: ModelId[] } | { ok: false };
  }

  interface Sends {
    /** An empty id is ignored. */
    'model:select'(id: ModelId): void;
    /** An empty id forgets the choice. */
    'codex:model'(id: ModelId): void;
    'claude:model'(id: ModelId): void;
    /** Rewrites the Codex configuration. The level sent is not used: the owner's level holds. */
    'effort:set'(effort: { provider: 'claude' | 'openai' | 'grok'; level: string }): void;
  }

  interface Events {
    /** Progress of the runtime's set-up and of a sign-in. */
    'codex:stage': string;
    'codex:session-ended': undefined;
    'zuv:auth-changed': undefined;
    /** Sent after every refresh of the usage, changed or not. */
    'usage:updated': undefined;

    // The items of the accounts menu. `logout` is the one that signs out of Claude.
    'login-claude': undefined;
    logout: undefined;
    'login-chatgpt': undefined;
    'logout-chatgpt': undefined;
    'grok-connect': undefined;
  }
}
