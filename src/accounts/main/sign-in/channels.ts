import { type Answer, attemptAsync, messageOf } from '../../../base/answer.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { notInstalled } from '../../missing-programs.ts';
import type { AuthInfo } from '../../records.ts';
import type { ClaudeSignIn } from './claude.ts';
import type { ClaudeStatus } from './claude-status.ts';
import type { ClaudeToken } from './claude-token.ts';
import type { CodexSignIn } from './codex.ts';
import type { SessionStore } from './session.ts';
import { type SessionTakeOver, STILL_FRESH } from './take-over.ts';
import type { WebAuth } from './web-auth.ts';

const NOT_COMPLETED = 'Sign-in was not completed.';

const claudeFailure = (failure: unknown) =>
  `No se pudo iniciar sesión. Si el navegador no se abrió, vuelve a intentarlo desde el menú Cuentas. (${messageOf(failure)})`;

interface Parts {
  session: Omit<SessionStore, 'revision'>;
  takeOver: SessionTakeOver;
  token: ClaudeToken;
  status: ClaudeStatus;
  claude: ClaudeSignIn;
  codex: Omit<CodexSignIn, 'noteCodexChange'>;
  webAuth: WebAuth;
  askAuthInfo(maxAge: number): Promise<AuthInfo>;
  refreshAuthInfo(): Promise<void>;
}

export function registerSignInChannels(context: MainContext, parts: Parts): void {
  const { registry, modes } = context;
  const { session, takeOver, token, status, claude, codex, webAuth, askAuthInfo, refreshAuthInfo } = parts;
  const { openSession, hasSession } = takeOver;
  const tellStage = (text: string) => context.sendToPage('codex:stage', text);
  let firstSignIn: Promise<Answer> | undefined;

  /** A key in the user's environment is no sign-in. */
  const isSignedInToClaude = async () => (await status.claudeLoggedIn()) && status.paidBy() !== 'key';

  async function openClaudeSession(): Promise<Answer> {
    try {
      const wasRefused = status.isClaudeRefused();
      if (wasRefused || !(await isSignedInToClaude())) {
        await claude.claudeLogin();
        // It may have been the one that was refused, and would go before the new sign-in.
        if (wasRefused) token.forgetZuvClaudeToken();
        if (!(await isSignedInToClaude())) return { ok: false, error: NOT_COMPLETED };
      }
    } catch (failure) {
      return { ok: false, error: claudeFailure(failure) };
    }
    void attemptAsync(refreshAuthInfo);
    return openSession('cli');
  }

  async function signInToClaude(): Promise<Answer> {
    try {
      if (!(await claude.ensureClaude(tellStage))) return openClaudeSession();
    } catch (failure) {
      return { ok: false, error: notInstalled('claude', failure) };
    }
    // Whoever pressed again while the program was on its way meant the same sign-in, not a second browser.
    firstSignIn ??= openClaudeSession().finally(() => {
      firstSignIn = undefined;
    });
    return firstSignIn;
  }

  async function signInToChatGpt(): Promise<Answer<{ email: string }>> {
    try {
      await codex.codexLogin(tellStage);
    } catch (failure) {
      return { ok: false, error: messageOf(failure) };
    }
    await attemptAsync(refreshAuthInfo);
    const { loggedIn, email } = codex.codexAuthInfo();
    const opened: Answer = loggedIn && !session.isLoggedIn() ? openSession('codex') : { ok: true };
    return opened.ok ? { ok: true, email } : opened;
  }

  async function signOutOfChatGpt(): Promise<boolean> {
    const signedOut = await codex.codexLogout();
    const sessionEnded = session.sessionType() !== 'codex' || session.clearLogin();
    await attemptAsync(refreshAuthInfo);
    return signedOut && sessionEnded;
  }

  registry.handle('auth:has', hasSession);
  registry.handle('auth:info', () => askAuthInfo(STILL_FRESH));
  registry.handle('auth:login', () => ({ ok: false, error: 'bad_credentials' }));
  registry.handle('auth:logout', session.clearLogin);
  registry.handle('auth:oauth', modes.ZUV_WEB_MODE ? webAuth.signInToClaude : signInToClaude);
  registry.handle('auth:codex-login', modes.ZUV_WEB_MODE ? webAuth.signInToChatGpt : signInToChatGpt);
  registry.handle('auth:codex-logout', signOutOfChatGpt);
  registry.handle('auth:codex-login-cancel', () => {
    if (modes.ZUV_WEB_MODE) webAuth.cancelChatGpt();
    else codex.cancelCodexLogin();
    return { ok: true };
  });

  registry.handle('claude:tokenState', () => ({ ok: true, own: token.zuvClaudeToken() !== '' }));
  registry.handle('claude:tokenSet', token.storeZuvClaudeToken);
  registry.handle('claude:tokenForget', token.forgetZuvClaudeToken);
  registry.handle('claude:tokenSetup', token.setUpClaudeToken);
}
