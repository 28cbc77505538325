/*
 * Builds the menu of the Claude, ChatGPT and Grok accounts: a disabled line with the state of
 * each, then what can be done with it. The state is read once while the menu is built, so the
 * labels are a snapshot and a changed sign-in needs a new menu, whereas the agent counts and
 * logouts are asked for at the click. Signing out of Claude or Grok refreshes the state before the
 * page is told, while for ChatGPT the message to the page is all that happens here.
 */
import type { AuthInfo, GrokUsage } from '../../accounts/records.ts';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { APP_NAME } from '../../base/product.ts';
import { isDesktop, type MainContext } from '../../bridge/main/context.ts';
import type { MenuItem } from '../../shell/index.ts';
import { SEPARATOR, tellingPage } from './menu-items.ts';

export interface AccountPorts {
  /** The state as last refreshed. */
  authInfo(): AuthInfo;
  refreshAuthInfo(): Promise<void>;
  /** How the application itself is signed in. */
  sessionType(): string | undefined;
  /**
   * Called for a sign-out of Claude, and for one of Grok only if sessionType gives 'grok', for
   * otherwise the application's login does not rest on Grok.
   */
  clearLogin(): void;
  /** The agents that work on the user's own sign-in with Claude. */
  claudeAtWork(): number;
  /** Those that work on the user's own sign-in with ChatGPT. */
  codexAtWork(): number;
  claudeLogout(): Promise<void>;
  grokUsage(): GrokUsage;
  grokLogout(): Promise<{ loggedIn: boolean }>;
  /** `skipped`: the maker did not tell the newest version. */
  grokUpdate(): Promise<{ ok: boolean; skipped?: boolean }>;
  refreshUsage(): Promise<void>;
}

const information = (label: string): MenuItem => ({ label, enabled: false });

/**
 * The first state that applies wins: refused, paidByKey, unknown, and only then loggedIn. With
 * loggedIn and paidByKey both true, the line tells of the key. An empty email leaves 'con sesión',
 * or a bare 'sesión caducada'.
 */
function accountLine(provider: string, { loggedIn, email, refused, paidByKey, unknown }: AuthInfo['claude']): string {
  if (refused) return `${provider}: ${email && `${email} · `}sesión caducada`;
  if (paidByKey) return `${provider}: sin suscripción, paga la clave de tu entorno`;
  if (unknown) return `${provider}: no ha respondido`;
  return `${provider}: ${loggedIn ? email || 'con sesión' : 'sin sesión'}`;
}

function grokLine(grok: AuthInfo['grok'], ports: AccountPorts): string {
  if (!grok?.loggedIn) return grok?.installed ? 'Grok: sin sesión' : 'Grok: no instalado';
  // Usage that cannot be read costs the figures, not the menu. The port is passed as a bare
  // function, so an implementation cannot count on being called as a method of ports.
  const usage = attempt(ports.grokUsage);
  const figures = usage?.available ? [usage.tier, `${Math.round(usage.remainingPercent)}% restante`] : [];
  // The filter drops an empty tier, which would otherwise leave two dots in a row.
  return [accountLine('Grok', grok), ...figures].filter(Boolean).join(' · ');
}

const notify = ({ shell }: MainContext, body: string) => shell.notifications.show({ title: APP_NAME, body });

/** Asks the user while agents work, except on a server, which has no dialogs. */
async function mayEnd(house: string, { shell, modes }: MainContext, atWork: number): Promise<boolean> {
  // With no agent at work there is nothing to lose, so the sign-out goes ahead unasked.
  if (atWork === 0 || !isDesktop(modes)) return true;
  const pressed = await shell.dialogs.message({
    title: APP_NAME,
    message: atWork === 1 ? `Hay un agente trabajando con ${house}.` : `Hay ${atWork} agentes trabajando con ${house}.`,
    detail: 'Si cierras la sesión ahora, su trabajo puede quedarse a medias.',
    buttons: ['Cerrar sesión', 'Cancelar'],
    defaultId: 1,
    cancelId: 1,
  });
  // Only index 0, 'Cerrar sesión', is a yes. The default and the cancel button are both 1, so a
  // hasty Enter or a dismissed dialog keeps the session.
  return pressed === 0;
}

async function signOutOfClaude(context: MainContext, ports: AccountPorts): Promise<void> {
  if (!(await mayEnd('Claude', context, ports.claudeAtWork()))) return;
  ports.clearLogin();
  // A failed CLI logout is swallowed: the application's login is already cleared, and the page
  // must still hear of it.
  await attemptAsync(ports.claudeLogout);
  await ports.refreshAuthInfo();
  context.sendToPage('logout');
}

async function signOutOfChatgpt(context: MainContext, ports: AccountPorts): Promise<void> {
  if (await mayEnd('ChatGPT', context, ports.codexAtWork())) context.sendToPage('logout-chatgpt');
}

async function signOutOfGrok(context: MainContext, ports: AccountPorts): Promise<void> {
  const signedOut = await attemptAsync(async () => {
    // A logout that leaves Grok signed in stops here, before the login is cleared or the page is
    // told, and ends in the notice below.
    if ((await ports.grokLogout()).loggedIn) return false;
    if (ports.sessionType() === 'grok') ports.clearLogin();
    await ports.refreshAuthInfo();
    context.sendToPage('zuv:auth-changed');
    await ports.refreshUsage();
    return true;
  });
  if (!signedOut) notify(context, 'No se pudo cerrar la sesión de Grok.');
}

async function updateGrok(context: MainContext, ports: AccountPorts): Promise<void> {
  const updated = await attemptAsync(ports.grokUpdate);
  // An answer with both ok and skipped counts as not updated, for the newest version is then
  // unknown.
  notify(context, updated?.ok && !updated.skipped ? 'Grok Build está actualizado.' : 'No se pudo actualizar Grok.');
}

async function openXaiConsole(context: MainContext): Promise<void> {
  const { shell, services } = context;
  const { xaiConsole } = services.endpoints;
  // The notice carries the address itself, so the user can still open it by hand.
  await shell.opener.openExternal(xaiConsole).catch(() => notify(context, `No se pudo abrir ${xaiConsole}`));
}

export function accountsMenu(context: MainContext, ports: AccountPorts): MenuItem[] {
  const tell = tellingPage(context);
  const { claude, codex, grok } = ports.authInfo();
  const grokItems = grok?.loggedIn
    ? [
        tell('Cambiar cuenta o API key de Grok…', 'grok-connect'),
        { label: 'Cerrar sesión de Grok', click: () => signOutOfGrok(context, ports) },
        { label: 'Actualizar Grok Build', click: () => updateGrok(context, ports) },
      ]
    : [tell('Conectar Grok', 'grok-connect')];
  const signIn = tell('Iniciar sesión con Claude', 'login-claude');
  const signOut = { label: 'Cerrar sesión de Claude', click: () => signOutOfClaude(context, ports) };
  // Means a subscription, not a key. A plain sign-in thus offers only the sign-out, a key only the
  // sign-in, and a refused sign-in offers both, to renew it or to drop it.
  const isSignedIn = claude.loggedIn && !claude.paidByKey;
  return [
    information(accountLine('Claude', claude)),
    ...(isSignedIn && !claude.refused ? [] : [signIn]),
    ...(isSignedIn ? [signOut] : []),
    SEPARATOR,
    information(accountLine('ChatGPT', codex)),
    codex.loggedIn
      ? { label: 'Cerrar sesión de ChatGPT', click: () => signOutOfChatgpt(context, ports) }
      : tell('Iniciar sesión con ChatGPT', 'login-chatgpt'),
    SEPARATOR,
    information(grokLine(grok, ports)),
    ...grokItems,
    { label: 'Abrir xAI Console', click: () => openXaiConsole(context) },
  ];
}
