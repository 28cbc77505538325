import { attemptAsync } from '../../base/answer.ts';
import { $, create, isShown, setBusyText, t } from '../../ui/page/index.ts';
import { outside } from './outside.ts';

const CHATGPT_OPENING = 'Abriendo ChatGPT…';
export const CHATGPT_FAILED = 'ChatGPT sign-in failed.';
const CHATGPT_CALL_FAILED = 'Fallo al iniciar sesión en ChatGPT. ';
const CLAUDE_FAILED = 'No se pudo iniciar sesión.';

let latestAttempt = 0;

export const loginView = () => $('login');

export function followStages(): void {
  outside.api.onCodexStage(showStage);
  outside.api.onGrokStage(showStage);
}

/** After a sign-in that the menu began. While the form is not drawn the boot still runs, and lets the user in itself. */
export function settleSignInScreen(signedIn: boolean): void {
  if (!isShown(loginView()) || !document.getElementById('status')) return;
  setStatus('', 'progress');
  if (signedIn) outside.showChat();
}

export function renderLoginForm(): void {
  loginView()
    .querySelector('.login-box')
    ?.replaceChildren(
      create(
        'button',
        { id: 'oauthBtn', type: 'button', className: 'btn primary', onclick: doOAuth },
        t('signInClaude'),
      ),
      create('div', { id: 'orAnd' }, t('orAnd')),
      create(
        'button',
        { id: 'gptOauthBtn', type: 'button', className: 'btn', onclick: doCodexOAuth },
        t('signInChatgpt'),
      ),
      create('p', { id: 'status', className: 'status', role: 'status' }),
    );
}

export async function doOAuth(): Promise<void> {
  const fail = beginAttempt(t('opening'));
  const answer = await attemptAsync(() => outside.api.oauth());
  if (answer?.ok) outside.showChat();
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
  outside.showChat();
}

/** Answers how to report this attempt's failure. After a new press, the failure of an earlier one is no news. */
function beginAttempt(opening: string): (error: string) => void {
  const attempt = ++latestAttempt;
  setStatus(opening, 'progress');
  return (error) => {
    if (attempt === latestAttempt) setStatus(error, 'failure');
  };
}

function showStage(line: string): void {
  setBusyText(line);
  if (line) setStatus(line, 'progress');
}

function setStatus(text: string, kind: 'progress' | 'failure'): void {
  const status = document.getElementById('status');
  if (!status) return;
  status.textContent = text;
  status.classList.toggle('failed', kind === 'failure');
}
