// The sign-ins that run behind the busy overlay. Both can be cancelled: a closed browser window never answers.
import { attemptAsync, messageOf } from '../../base/answer.ts';
import { holdBusy, showToast } from '../../ui/page/index.ts';
import { waits } from '../waits.ts';
import { refreshModels } from './models/index.ts';
import { outside } from './outside.ts';
import { CHATGPT_FAILED, settleSignInScreen } from './sign-in.ts';

const CANCELLED = 'Inicio de sesión cancelado — puedes reintentarlo.';
const CLAUDE_FAILED = 'Fallo al iniciar sesión en Claude.';

let _claudeConnectInflight = false;
let _claudeConnectGen = 0;
let _gptLoginInflight = false;

const tell = (text: string) => showToast(text, waits.signInNotice);

/** Signs in to Claude. A cancel only stops the waiting: the main process goes on, and a new attempt may begin. */
export async function claudeConnect(): Promise<void> {
  if (_claudeConnectInflight) return;
  _claudeConnectInflight = true;
  const generation = ++_claudeConnectGen;
  const busy = holdBusy('Connecting to Claude…', () => {
    _claudeConnectGen++;
    _claudeConnectInflight = false;
    busy.release();
    settleSignInScreen(false);
    tell(CANCELLED);
  });
  const answer = await outside.api
    .oauth()
    .catch((failure) => ({ ok: false as const, error: `${CLAUDE_FAILED} ${messageOf(failure)}` }));
  const isAwaited = generation === _claudeConnectGen;
  if (isAwaited) {
    _claudeConnectInflight = false;
    busy.release();
    if (answer?.ok) showToast('Claude conectado.');
    else tell(answer?.error || CLAUDE_FAILED);
  }
  if (isAwaited || answer?.ok) settleSignInScreen(answer?.ok);
  await refreshModels();
}

/** Signs in to ChatGPT. A cancel ends the attempt in the main process, and no other begins until that has answered. */
export async function chatgptLogin(): Promise<void> {
  if (_gptLoginInflight) return;
  _gptLoginInflight = true;
  const busy = holdBusy('Connecting to ChatGPT…', () => {
    void attemptAsync(() => outside.api.codexLoginCancel());
    busy.release();
    tell(CANCELLED);
  });
  const answer = await attemptAsync(() => outside.api.codexLogin());
  _gptLoginInflight = false;
  busy.release();
  if (answer?.ok) showToast(answer.email ? `ChatGPT connected: ${answer.email}` : 'ChatGPT connected.');
  else if (answer) tell(answer.error || CHATGPT_FAILED);
  settleSignInScreen(answer?.ok === true);
  await refreshModels();
}
