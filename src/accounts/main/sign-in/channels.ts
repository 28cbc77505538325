import { type Answer, attemptAsync, messageOf } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { isDesktop, type MainContext } from '../../../bridge/main/context.ts';
import type { AuthInfo } from '../../records.ts';
import type { ClaudeSignIn } from './claude.ts';
import type { ClaudeStatus } from './claude-status.ts';
import type { ClaudeToken } from './claude-token.ts';
import type { CodexSignIn } from './codex.ts';
import type { SignInPorts } from './ports.ts';
import type { SessionStore } from './session.ts';
import type { WebAuth } from './web-auth.ts';

/** An answer this young serves the boot's two questions, so that a hanging program holds the page only once. */
const STILL_FRESH = 1_000;

const NOT_COMPLETED = 'Sign-in was not completed.';
const NOT_SAVED = 'No se pudo guardar la sesión: ';

const claudeFailure = (failure: unknown) =>
  `No se pudo iniciar sesión. Si el navegador no se abrió, vuelve a intentarlo desde el menú Cuentas. (${messageOf(failure)})`;

type ProviderSession = 'cli' | 'codex' | 'grok';

interface Parts {
  session: Omit<SessionStore, 'revision'>;
  token: ClaudeToken;
  status: ClaudeStatus;
  claude: ClaudeSignIn;
  codex: Omit<CodexSignIn, 'noteCodexChange'>;
  webAuth: WebAuth;
  askAuthInfo(maxAge: number): Promise<AuthInfo>;
  refreshAuthInfo(): Promise<void>;
}

export function registerSignInChannels(context: MainContext, ports: SignInPorts, parts: Parts): void {
  const { registry, modes, shell } = context;
  const { session, token, status, claude, codex, webAuth, askAuthInfo, refreshAuthInfo } = parts;
  const tellStage = (text: string) => context.sendToPage('codex:stage', text);
  let loggedFailure: string | undefined;
  let hasWarned = false;
  let firstSignIn: Promise<Answer> | undefined;

  function openSession(type: ProviderSession): Answer {
    try {
      session.saveSession({ type });
      return { ok: true };
    } catch (failure) {
      const error = messageOf(failure);
      if (error !== loggedFailure) context.logError(`session: ${error}`);
      loggedFailure = error;
      return { ok: false, error };
    }
  }

  /** The page opens the chats of a signed-in user even without a session, so no screen of its own would say why. */
  function healSession(type: ProviderSession): boolean {
    const opened = openSession(type);
    if (opened.ok) return true;
    if (isDesktop(modes) && !hasWarned)
      void attemptAsync(() => shell.dialogs.error(APP_NAME, NOT_SAVED + opened.error));
    hasWarned = true;
    return false;
  }

  /** A provider that is signed in already, here or by another program, gives the application its session. */
  async function hasSession(): Promise<boolean> {
    if (session.isLoggedIn()) return true;
    if (await attemptAsync(() => status.claudeLoggedIn(STILL_FRESH))) return healSession('cli');
    // A sign-in may have ended during the wait.
    if (session.isLoggedIn()) return true;
    if (codex.codexAuthInfo().loggedIn) return healSession('codex');
    return (await attemptAsync(() => ports.grok.authInfo()))?.loggedIn ? healSession('grok') : false;
  }

  async function openClaudeSession(): Promise<Answer> {
    try {
      if (!(await status.claudeLoggedIn())) {
        await claude.claudeLogin();
        if (!(await status.claudeLoggedIn())) return { ok: false, error: NOT_COMPLETED };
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
      return { ok: false, error: claudeFailure(failure) };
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
