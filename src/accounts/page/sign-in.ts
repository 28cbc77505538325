import { attemptAsync } from '../../base/answer.ts';
import type { Api } from '../../bridge/api.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { $, create, setBusyText, t } from '../../ui/page/index.ts';

export interface SignInPorts {
  showChat(): void;
}

const CHATGPT_OPENING = 'Abriendo ChatGPT…';
const CHATGPT_FAILED = 'ChatGPT sign-in failed.';
const CHATGPT_CALL_FAILED = 'Fallo al iniciar sesión en ChatGPT. ';
const CLAUDE_FAILED = 'No se pudo iniciar sesión.';

let api: Api;
let ports: SignInPorts;
let latestAttempt = 0;

export const loginView = () => $('login');

export function start(context: PageContext, given: SignInPorts): void {
  api = context.api;
  ports = given;
  api.onCodexStage(showStage);
  api.onGrokStage(showStage);
  api.onLogout(async () => {
    await attemptAsync(() => api.logout());
    location.reload();
  });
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
  const answer = await attemptAsync(() => api.oauth());
  if (answer?.ok) ports.showChat();
  else fail(answer?.error || CLAUDE_FAILED);
}

export async function doCodexOAuth(): Promise<void> {
  const fail = beginAttempt(CHATGPT_OPENING);
  const answer = await api.codexLogin().catch((failure?: Partial<Error>) => ({
    ok: false as const,
    error: CHATGPT_CALL_FAILED + (failure?.message ?? ''),
  }));
  if (!answer?.ok) return fail(answer?.error || CHATGPT_FAILED);
  setStatus('', 'progress');
  ports.showChat();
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
