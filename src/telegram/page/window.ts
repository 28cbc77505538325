// The window in which the user links a phone.
import { type Answer, attemptAsync } from '../../base/answer.ts';
import {
  $,
  closeModal,
  isShown,
  onBackdropClick,
  openModal,
  readyShareService,
  setShown,
  showToast,
} from '../../ui/page/index.ts';
import type { TelegramChange, TelegramState } from '../channels.ts';
import { waits } from '../waits.ts';
import { outside } from './outside.ts';

const OFF = 'Guardado, pero desactivado.';
const ELSEWHERE =
  'Activado en otra instalación que usa estos mismos datos. Para responder desde aquí, marca «Activado» y guarda.';
const LINKED = 'Activo y vinculado. Ya puedes escribirle desde el móvil.';
const UNLINKED = 'Activo. Abre el bot, escribe /start y pégale tu API Key para vincular este chat.';
const UNREADABLE = 'No se pudo leer la configuración de Telegram; se mantiene intacta.';
const NOT_SAVED_YET = 'Pulsa «Guardar» para aplicar el cambio.';
const WAITING = 'Un momento…';

const modal = () => $('tgModal');
const apiKey = () => $<HTMLInputElement>('tgApiKey');
const enabled = () => $<HTMLInputElement>('tgEnabled');
const status = () => $('tgStatus');
const close = () => closeModal(modal());

type Answered = Answer & TelegramState;

/** The service's name in texts, and the bot's address. */
let relay = '';
let bot = '';
/** Whether a change is on its way: a second click would send it again. */
let isChanging = false;
/** Whether a chat is linked, as last told. */
let isLinked = false;

function statusOf({ missing, listo, elsewhere, enabled, allowed }: TelegramState): string {
  if (missing) return missing;
  if (!listo) return `No se pudo contactar con el relé seguro de Telegram en ${relay}.`;
  if (elsewhere) return ELSEWHERE;
  if (!enabled) return OFF;
  return allowed.length > 0 ? LINKED : UNLINKED;
}

/**
 * Shows whether the bridge is on. `defaultChecked` is what was last told. A box that the user has changed since stays
 * as it is.
 */
function paintSwitch({ enabled: isOn }: TelegramState): void {
  const box = enabled();
  if (box.checked === box.defaultChecked) box.checked = isOn;
  box.defaultChecked = isOn;
}

export function showUncertain(): void {
  if (!isShown(modal())) return;
  const count = outside.phones.countUncertain();
  const button = $('tgDiscardAmbiguous');
  if (count > 0) button.textContent = `Descartar ${count === 1 ? '1 envío incierto' : `${count} envíos inciertos`}`;
  // It would take the focus along.
  if (count === 0 && document.activeElement === button) enabled().focus();
  setShown(button, count > 0);
}

function show(state: Answered | undefined): void {
  status().textContent = state ? statusOf(state) : UNREADABLE;
  if (!state) return;
  apiKey().value = state.apiKey;
  isLinked = state.allowed.length > 0;
  paintSwitch(state);
}

async function refresh(): Promise<void> {
  const state = await attemptAsync(() => outside.api.tgGet());
  if (isChanging || !isShown(modal())) return;
  show(state);
  showUncertain();
}

/** Changes the settings. Answers what holds now; nothing when it did not work, which the user has read by then. */
async function change(wanted: TelegramChange, failed: string): Promise<Answered | undefined> {
  if (isChanging) return undefined;
  isChanging = true;
  status().textContent = WAITING;
  const state = await attemptAsync(() => outside.api.tgSet(wanted));
  isChanging = false;
  // A file that could not be written says nothing of the relay.
  show(state && !state.ok && state.error === 'not_saved' ? { ...state, listo: true } : state);
  if (state?.ok) return state;
  showToast(failed, waits.notice);
  return undefined;
}

async function save(): Promise<void> {
  const wasOn = enabled().defaultChecked;
  const state = await change({ enabled: enabled().checked }, 'No se pudo guardar la configuración de Telegram');
  if (!state) return;
  enabled().checked = state.enabled;
  showToast(state.enabled ? 'Telegram activado' : 'Telegram guardado');
  if (!state.enabled) return;
  if (!wasOn) outside.phones.wasOff();
  // What was answered while it was off.
  void outside.phones.send();
}

async function renewKey(): Promise<void> {
  const wanted = { nuevaClave: true, enabled: enabled().checked };
  const state = await change(wanted, 'No se pudieron desvincular los chats');
  if (state) showToast('API Key nueva: vuelve a vincular el chat', waits.notice);
}

async function unlink(): Promise<void> {
  const wasLinked = isLinked;
  const state = await change({ clearAllowed: true }, 'No se pudo desvincular el chat');
  if (state) showToast(wasLinked ? 'Chat desvinculado' : 'No había ningún chat vinculado');
}

async function copyKey(): Promise<void> {
  const copied = await attemptAsync(() => outside.api.clipWrite(apiKey().value).then(() => true));
  showToast(copied ? 'API Key copiada' : 'No se pudo copiar');
}

/** Opens the window. Without its settings, the user reads which one is missing. */
export async function openTelegramModal(): Promise<void> {
  const { api } = outside;
  const service = await readyShareService(api);
  if (!service) return;
  const state = await attemptAsync(() => api.tgGet());
  if (state && !state.ok && state.error === 'not_set_up') {
    showToast(state.missing, waits.notice);
    return;
  }
  relay = service.name;
  bot = state?.bot ?? '';
  openModal(modal(), { focus: enabled(), onEscape: close });
  enabled().checked = enabled().defaultChecked;
  show(state);
  showUncertain();
}

export function startWindow(): void {
  const { api } = outside;
  const onClick = (id: string, run: () => unknown) => $(id).addEventListener('click', () => void run());
  onClick('tgClose', close);
  onClick('tgOpenBot', () => attemptAsync(() => api.openExternal(bot)));
  onClick('tgCopyKey', copyKey);
  onClick('tgNewKey', renewKey);
  onClick('tgUnlink', unlink);
  onClick('tgDiscardAmbiguous', () => outside.phones.discardUncertain());
  // Whoever ticks the box may take it for done.
  enabled().addEventListener('change', () => {
    if (enabled().checked === enabled().defaultChecked) void refresh();
    else status().textContent = NOT_SAVED_YET;
  });
  $('tgForm').addEventListener('submit', (event) => {
    event.preventDefault();
    void save();
  });
  onBackdropClick(modal(), close);
  api.onTgChanged(() => void (isShown(modal()) && refresh()));
}
