import { type Answer, attemptAsync, messageOf } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { isDesktop, type MainContext } from '../../../bridge/main/context.ts';
import type { ClaudeStatus } from './claude-status.ts';
import type { CodexSignIn } from './codex.ts';
import type { SignInPorts } from './ports.ts';
import type { SessionStore } from './session.ts';

/** An answer this young serves the boot's two questions, so that a hanging program holds the page only once. */
export const STILL_FRESH = 1_000;

const NOT_SAVED = 'No se pudo guardar la sesión: ';

type ProviderSession = 'cli' | 'codex' | 'grok';

interface Parts {
  session: Pick<SessionStore, 'isLoggedIn' | 'saveSession'>;
  status: Pick<ClaudeStatus, 'claudeLoggedIn'>;
  codex: Pick<CodexSignIn, 'codexAuthInfo'>;
}

export interface SessionTakeOver {
  openSession(type: ProviderSession): Answer;
  /** Whether there is a session. Whoever is signed in already, here or by another program, gets one. */
  hasSession(): Promise<boolean>;
}

export function createSessionTakeOver(
  { modes, shell, logError }: MainContext,
  ports: Pick<SignInPorts, 'grok'>,
  { session, status, codex }: Parts,
): SessionTakeOver {
  let loggedFailure: string | undefined;
  let hasWarned = false;

  function openSession(type: ProviderSession): Answer {
    try {
      session.saveSession({ type });
      return { ok: true };
    } catch (failure) {
      const error = messageOf(failure);
      if (error !== loggedFailure) logError(`session: ${error}`);
      loggedFailure = error;
      return { ok: false, error };
    }
  }

  /**
   * Opens a session for whoever is signed in, and says so when that fails. The page opens the chats of such a user even
   * without a session, so no screen of its own would say why.
   */
  function healSession(type: ProviderSession): boolean {
    const opened = openSession(type);
    if (opened.ok) return true;
    if (isDesktop(modes) && !hasWarned)
      void attemptAsync(() => shell.dialogs.error(APP_NAME, NOT_SAVED + opened.error));
    hasWarned = true;
    return false;
  }

  async function hasSession(): Promise<boolean> {
    if (session.isLoggedIn()) return true;
    if (await attemptAsync(() => status.claudeLoggedIn(STILL_FRESH))) return healSession('cli');
    // A sign-in may have ended during the wait.
    if (session.isLoggedIn()) return true;
    if (codex.codexAuthInfo().loggedIn) return healSession('codex');
    return (await attemptAsync(() => ports.grok.authInfo()))?.loggedIn ? healSession('grok') : false;
  }

  return { openSession, hasSession };
}
