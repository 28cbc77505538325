// The application's session: through which provider the user came in. Without one no turn is accepted.
import { attempt } from '../../../base/answer.ts';
import { parseJson, recordOf } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { SignInPorts } from './ports.ts';
import { removeSecret } from './remove.ts';

/** Left by an earlier version. Nothing makes a new one, so its refresh token cannot be replaced. */
export interface OAuthSession {
  type: 'oauth';
  access_token: string;
  refresh_token: string;
  /** Milliseconds since the epoch. */
  expires_at: number;
}

export type AppSession = { type: 'cli' | 'codex' | 'grok' } | OAuthSession;

/** The types that count. The obsolete "password" is not among them: its user signs in again. */
const SESSION_TYPES: unknown[] = ['cli', 'codex', 'grok', 'oauth'];

export interface SessionStore {
  /** The stored session. Null also for a file that cannot be read, which stays as it is. */
  loadSession(): AppSession | null;
  /** Stores the session. Throws when that fails, with the old session in place. */
  saveSession(session: AppSession): void;
  sessionType(): AppSession['type'] | undefined;
  isLoggedIn(): boolean;
  /** Ends the session. False when its file is still there. Never throws. */
  clearLogin(): boolean;
  /** A number that grows with every save and every sign-out. */
  revision(): number;
}

export function createSessionStore({ services }: MainContext, ports: Pick<SignInPorts, 'secrets'>): SessionStore {
  const file = () => ports.secrets.files().sessionFile;
  let revision = 0;

  function loadSession(): AppSession | null {
    const stored = parseJson(attempt(() => ports.secrets.readEncStore(file())));
    return SESSION_TYPES.includes(recordOf(stored).type) ? (stored as AppSession) : null;
  }

  return {
    loadSession,
    saveSession(session) {
      ports.secrets.writeEncStore(file(), JSON.stringify(session));
      revision++;
    },
    sessionType: () => loadSession()?.type,
    isLoggedIn: () => loadSession() !== null,
    clearLogin() {
      revision++;
      return removeSecret(services.fs, file()).ok;
    },
    revision: () => revision,
  };
}
