import { attemptAsync } from '../../base/answer.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { closeKbCtx, showToast } from '../../ui/page/index.ts';
import { waits } from '../waits.ts';
import { chatgptLogin, claudeConnect } from './connect.ts';
import { startGrokConnect } from './grok/dialog.ts';
import { refreshModels } from './models/index.ts';
import { outside, type SignInPorts } from './outside.ts';
import { followStages, refuseBeforeSignIn, settleSignInScreen } from './sign-in.ts';

const tellFailure = (provider: string) => showToast(`No se pudo cerrar la sesión de ${provider}.`, waits.signInNotice);

/** No turn is accepted without the application's session. Asking for it makes one from whoever is still signed in. */
const askForSession = () => attemptAsync(() => outside.api.isLoggedIn());

async function goOnWithTheRest(): Promise<boolean | undefined> {
  const [signedIn] = await Promise.all([askForSession(), refreshModels()]);
  return signedIn;
}

/** The menu has told the CLI to sign out by now. The page stays: a reload would cost drafts and running turns. */
async function signOutOfClaude(): Promise<void> {
  const { api } = outside;
  const ended = await attemptAsync(() => api.logout());
  const signedOut = ended && !(await attemptAsync(() => api.authInfo()))?.claude?.loggedIn;
  if (signedOut) showToast('Sesión de Claude cerrada.');
  else tellFailure('Claude');
  if ((await goOnWithTheRest()) !== false) return;
  // Signing out takes seconds, and a menu that was opened meanwhile would act on chats out of sight.
  closeKbCtx();
  outside.showSignIn();
}

async function signOutOfChatgpt(): Promise<void> {
  if (await attemptAsync(() => outside.api.codexLogout())) showToast('Logged out of ChatGPT.');
  else tellFailure('ChatGPT');
  await goOnWithTheRest();
}

const CHATGPT_EXPIRED = 'ChatGPT session expired — sign in again from the User menu (Log in with ChatGPT).';

export function start(context: PageContext, ports: SignInPorts): void {
  Object.assign(outside, context, ports);
  const { api } = context;
  followStages();
  refuseBeforeSignIn();
  startGrokConnect();
  api.onLoginClaude(() => void claudeConnect());
  api.onLogout(() => void signOutOfClaude());
  api.onLoginChatgpt(() => void chatgptLogin());
  api.onLogoutChatgpt(() => void signOutOfChatgpt());
  api.onAuthChanged(async () => {
    // Whoever began the sign-in before a reload still waits here.
    if (await askForSession()) settleSignInScreen(true);
  });
  api.onCodexSessionEnded(() => showToast(CHATGPT_EXPIRED, waits.signInNotice));
}
