import { attemptAsync } from '../../base/answer.ts';
import { closeKbCtx, showToast } from '../../ui/page/index.ts';
import { waits } from '../waits.ts';
import { refreshModels } from './models/index.ts';
import { outside } from './outside.ts';

const tellFailure = (provider: string) => showToast(`No se pudo cerrar la sesión de ${provider}.`, waits.signInNotice);

/** Asks for the session, without which no turn is accepted. That makes one from whoever is still signed in. */
export const askForSession = () => attemptAsync(() => outside.api.isLoggedIn());

async function goOnWithTheRest(): Promise<boolean | undefined> {
  const [signedIn] = await Promise.all([askForSession(), refreshModels()]);
  return signedIn;
}

/** Completes a sign-out: the menu has told the CLI by now. The page stays, as a reload would cost drafts and turns. */
export async function signOutOfClaude(): Promise<void> {
  const { api } = outside;
  const ended = await attemptAsync(() => api.logout());
  const claude = (await attemptAsync(() => api.authInfo()))?.claude;
  const signedOut = ended && (!claude?.loggedIn || claude.paidByKey);
  if (signedOut) showToast('Sesión de Claude cerrada.');
  else tellFailure('Claude');
  if ((await goOnWithTheRest()) !== false) return;
  // Signing out takes seconds, and a menu that was opened meanwhile would act on chats out of sight.
  closeKbCtx();
  outside.showSignIn();
}

export async function signOutOfChatgpt(): Promise<void> {
  if (await attemptAsync(() => outside.api.codexLogout())) showToast('Logged out of ChatGPT.');
  else tellFailure('ChatGPT');
  await goOnWithTheRest();
}
