import { attemptAsync } from '../../base/answer.ts';
import { $, create, isShown, setBusyText, showSentence, t } from '../../ui/page/index.ts';
import { NOT_PREPARED } from '../missing-programs.ts';
import { refreshModels } from './models/index.ts';
import { outside } from './outside.ts';

const CHATGPT_OPENING = 'Abriendo ChatGPT…';
export const CHATGPT_FAILED = 'ChatGPT sign-in failed.';
const CHATGPT_CALL_FAILED = 'Fallo al iniciar sesión en ChatGPT. ';
const SIGN_IN_FIRST = 'Inicia sesión antes de abrir chats o espacios de trabajo.';
const CLAUDE_FAILED = 'No se pudo iniciar sesión.';

let latestAttempt = 0;

/** What the status line says while the main process has nothing to tell. */
let resting = '';

/** What the main process told before there was a form, which the boot draws twice. */
let early = '';

export const loginView = () => $('login');

export function followStages(): void {
  for (const follow of [outside.api.onCodexStage, outside.api.onGrokStage]) {
    let last = '';
    follow((line) => {
      if (line === NOT_PREPARED) {
        // A sign-in that is under way tells its own end.
        if (resting) return;
        early = line;
        setStatus(line, 'failure');
        return;
      }
      setBusyText(line);
      const status = document.getElementById('status');
      // Without a connection it fails at once, and the form comes only after the line that ends the progress.
      if (line || early !== NOT_PREPARED) early = status ? '' : line;
      if (line || (last && status?.textContent === last)) setStatus(line || resting, 'progress');
      last = line;
    });
  }
}

/** Whether the screen waits for a sign-in. Before the form is drawn the boot may still let the user in itself. */
const waitsForSignIn = () => isShown(loginView()) && document.getElementById('status') !== null;

/** Refuses the window's menu before a sign-in: it is there before the chats that its items are for. */
export function refuseBeforeSignIn(): void {
  for (const follow of [outside.api.onNewPanel, outside.api.onResetSizes, outside.api.onWsAction]) {
    follow(() => waitsForSignIn() && showSentence(SIGN_IN_FIRST));
  }
}

/** Updates the screen after a sign-in that the menu began. */
export function settleSignInScreen(signedIn: boolean): void {
  early = '';
  if (!waitsForSignIn()) return;
  setStatus('', 'progress');
  if (signedIn) outside.showChat();
}

export function renderLoginForm(): void {
  resting = '';
  loginView()
    .querySelector('.login-box')
    ?.replaceChildren(
      create(
        'button',
        { id: 'oauthBtn', type: 'button', className: 'btn primary', onclick: oncePressed(doOAuth) },
        t('signInClaude'),
      ),
      create('div', { id: 'orAnd' }, t('orAnd')),
      create(
        'button',
        { id: 'gptOauthBtn', type: 'button', className: 'btn', onclick: oncePressed(doCodexOAuth) },
        t('signInChatgpt'),
      ),
      create('p', { id: 'status', className: 'status', role: 'status' }),
    );
  setStatus(early, early === NOT_PREPARED ? 'failure' : 'progress');
}

/** Ignores the second half of a double click, which would open a second browser. */
const oncePressed =
  (signIn: () => Promise<void>) =>
  ({ detail }: MouseEvent) => {
    if (detail < 2) void signIn();
  };

/** Lets the user in. Whoever is in by now, through the other sign-in, is not called away from what they do there. */
function enter(): void {
  if (isShown(loginView())) outside.showChat();
  else void refreshModels();
}

export async function doOAuth(): Promise<void> {
  const fail = beginAttempt(t('opening'));
  const answer = await attemptAsync(() => outside.api.oauth());
  if (answer?.ok) enter();
  else fail(answer?.error || CLAUDE_FAILED);
}

export async function doCodexOAuth(): Promise<void> {
  const fail = beginAttempt(CHATGPT_OPENING);
  const answer = await outside.api.codexLogin().catch((failure?: Partial<Error>) => ({
    ok: false as const,
    error: CHATGPT_CALL_FAILED + (failure?.message ?? ''),
  }));
  if (!answer?.ok) return fail(answer?.error || CHATGPT_FAILED);
  setStatus('', 'progress');
  enter();
}

/** Answers how to report this attempt's failure. After a new press, the failure of an earlier one is no news. */
function beginAttempt(opening: string): (error: string) => void {
  const attempt = ++latestAttempt;
  early = '';
  resting = opening;
  // What this press has to wait for, if anything, the main process tells at once.
  setStatus(opening, 'progress');
  return (error) => {
    if (attempt !== latestAttempt) return;
    resting = '';
    setStatus(error, 'failure');
  };
}

function setStatus(text: string, kind: 'progress' | 'failure'): void {
  const status = document.getElementById('status');
  if (!status) return;
  status.textContent = text;
  status.classList.toggle('failed', kind === 'failure');
  // On a small screen, most of it would lie below the edge.
  if (kind === 'failure') status.scrollIntoView({ block: 'nearest' });
}
