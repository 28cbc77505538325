// Connecting Grok: with a code on xAI's page, or with an API key.
import type { GrokDeviceAuth } from '../../../agents/records.ts';
import { type Answer, attemptAsync } from '../../../base/answer.ts';
import { $, closeModal, isShown, onBackdropClick, openModal, showToast } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { settleSignInScreen } from '../sign-in.ts';
import { isDeviceAuth } from './device-code.ts';

const KEY_FIRST = 'Pega tu API key de xAI primero.';

let grokDeviceAuthArmed = false;
let grokDeviceAuthPayload: GrokDeviceAuth | null = null;

/** The number of the last opening: what an earlier one began says nothing here any more. */
let opening = 0;

const dialog = () => $('grokConnect');
const keyField = () => $<HTMLInputElement>('grokKey');

function tell(text: string, isFailure = true): void {
  $('grokNote').textContent = text;
  $('grokNote').classList.toggle('progress', !isFailure);
}

function arm(armed: boolean): void {
  grokDeviceAuthArmed = armed;
  grokDeviceAuthPayload = null;
  $('grokCode').textContent = '';
  $('grokDevice').hidden = true;
}

export function grokConnect(): void {
  if (isShown(dialog())) return;
  opening++;
  arm(false);
  tell('');
  keyField().value = '';
  for (const id of ['grokSignIn', 'grokSaveKey']) $<HTMLButtonElement>(id).disabled = false;
  openModal(dialog(), { focus: $('grokSignIn'), onEscape: close });
  void attemptAsync(() => outside.api.grokSetup());
}

function close(): void {
  arm(false);
  keyField().value = '';
  closeModal(dialog());
}

async function connect(buttonId: string, unexplained: string, work: () => Promise<Answer>): Promise<void> {
  const mine = opening;
  const button = $<HTMLButtonElement>(buttonId);
  // Enter in the field does not ask it.
  if (button.disabled) return;
  button.disabled = true;
  tell('');
  const answer = await attemptAsync(work);
  if (answer?.ok) {
    // The main process has told of the new sign-in by now, so the models are being read again.
    close();
    showToast('Grok conectado');
    settleSignInScreen(true);
  } else if (mine === opening && isShown(dialog())) {
    button.disabled = false;
    // Its code is good for nothing any more.
    if (buttonId === 'grokSignIn') arm(false);
    tell(`Grok: ${answer?.error || unexplained}`);
  }
}

function signIn(): void {
  arm(true);
  void connect('grokSignIn', 'no se pudo conectar', () => outside.api.grokLogin());
}

function saveKey(): void {
  const key = keyField().value.trim();
  if (key) void connect('grokSaveKey', 'API key no válida', () => outside.api.grokSetKey(key));
  else tell(KEY_FIRST);
}

function showGrokDeviceAuth(payload: unknown): void {
  if (!grokDeviceAuthArmed || !isDeviceAuth(payload)) return;
  grokDeviceAuthPayload = payload;
  $('grokCode').textContent = payload.code;
  $('grokDevice').hidden = false;
  tell('');
}

async function copyCode(): Promise<void> {
  const code = grokDeviceAuthPayload?.code;
  if (code && (await attemptAsync(() => outside.api.clipWrite(code).then(() => true)))) showToast('Código copiado');
}

function openPage(): void {
  const url = grokDeviceAuthPayload?.url;
  if (url) void attemptAsync(() => outside.api.openExternal(url));
}

export function startGrokConnect(): void {
  const { api } = outside;
  api.onGrokConnect(grokConnect);
  api.onGrokDeviceAuth(showGrokDeviceAuth);
  // The program may first have to be downloaded.
  api.onGrokStage((text) => {
    if ($<HTMLButtonElement>('grokSignIn').disabled || $<HTMLButtonElement>('grokSaveKey').disabled) tell(text, false);
  });
  onBackdropClick(dialog(), close);
  keyField().addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !event.isComposing) saveKey();
  });
  const presses = { grokSignIn: signIn, grokCode: copyCode, grokOpenPage: openPage, grokSaveKey: saveKey };
  for (const [id, press] of Object.entries({ ...presses, grokCancel: close })) {
    // A double click opens one page.
    $(id).addEventListener('click', ({ detail }) => {
      if (detail < 2) void press();
    });
  }
}
