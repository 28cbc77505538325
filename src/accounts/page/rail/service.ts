// The card of the accounts service: its key, its switch, and what it has to offer.
import { type Answer, attemptAsync } from '../../../base/answer.ts';
import { $, create, setShown, showToast } from '../../../ui/page/index.ts';
import type { ConnectionSummary } from '../../records.ts';
import { waits } from '../../waits.ts';
import { refreshModels } from '../models/index.ts';
import { redrawModels } from '../models/refresh.ts';
import { isServiceInUse, modelState } from '../models/state.ts';
import { outside } from './outside.ts';

const SERVICE = 'Redezod';
const HELP = `ACTIVADO: los modelos usan la API de Suscripciones de ${SERVICE}. DESACTIVADO: los modelos usan tus sesiones locales de Claude, Codex, Grok y Gemini.`;
const NEW_KEY = 'Pega aquí tu clave zuv_…';
const KEY_IS_STORED = 'Guardada · deja vacío para conservarla';

const SUBS_CASAS = [
  ['claude', 'Claude'],
  ['codex', 'Codex'],
  ['grok', 'Grok'],
] as const;

/** The service's last answer; null while it is not known. */
let _subsConnCache: Answer<ConnectionSummary> | null = null;
let _subsConnPending = false;
/** The number of the last check. What an earlier one answers may be about another key. */
let check = 0;

/** Disables the control while the work goes on. Whoever pressed it by key goes on from there. */
async function disabledDuring<T>(control: HTMLButtonElement | HTMLInputElement, work: () => Promise<T>) {
  const hadFocus = control === document.activeElement;
  control.disabled = true;
  const answer = await attemptAsync(work);
  control.disabled = false;
  if (hadFocus && document.activeElement === document.body) control.focus({ preventScroll: true });
  return answer;
}

function stateText({ enabled, configured }: { enabled: boolean; configured: boolean }): string {
  if (!enabled) return 'sesiones locales';
  return configured ? 'API de Suscripciones' : 'API sin clave guardada';
}

function connectionLook(): [look: string, text: string] {
  if (_subsConnCache?.ok && _subsConnCache.connected) return ['on', 'Conexión correcta'];
  if (_subsConnCache && 'error' in _subsConnCache) return ['failed', 'Sin conexión'];
  return ['waiting', 'Comprobando conexión…'];
}

function accountRows(): HTMLElement[] {
  if (!_subsConnCache?.ok) return [];
  const { providers } = _subsConnCache;
  return SUBS_CASAS.flatMap(([house, label]) => {
    const { connected = 0, paused = 0, total = 0 } = providers?.[house] ?? {};
    const free = Math.max(0, connected - paused);
    const count = `${free} ${free === 1 ? 'disponible' : 'disponibles'}`;
    return total ? [create('dt', {}, label), create('dd', {}, count)] : [];
  });
}

export function drawService(): void {
  const { service } = modelState;
  if (!service) return;
  const { enabled, configured } = service;
  $<HTMLInputElement>('railKey').placeholder = configured ? KEY_IS_STORED : NEW_KEY;
  const control = $<HTMLInputElement>('railServiceSwitch');
  // While it is disabled, the user's new choice is on its way.
  if (!control.disabled) control.checked = enabled;
  $('railServiceState').textContent = `Ahora mismo: ${stateText(service)}`;
  if (configured && !_subsConnCache && !_subsConnPending) void refrescaConexionSuscripciones();
  const [look, text] = connectionLook();
  $('railConnection').className = look;
  $('railConnection').textContent = text;
  // Without a key nothing is being checked.
  setShown($('railConnection'), configured || _subsConnCache !== null);
  $('railAccounts').replaceChildren(...accountRows());
}

async function refrescaConexionSuscripciones(): Promise<void> {
  const mine = ++check;
  _subsConnPending = true;
  const answer = await attemptAsync(() => outside.api.subscriptionsConnect());
  if (mine !== check) return;
  _subsConnPending = false;
  _subsConnCache = answer ?? { ok: false, error: 'connection_failed' };
  drawService();
}

function forgetConnection(): void {
  _subsConnCache = null;
  _subsConnPending = false;
}

function probe(): Promise<unknown> {
  forgetConnection();
  return disabledDuring($<HTMLButtonElement>('railProbe'), () => {
    const checked = refrescaConexionSuscripciones();
    drawService();
    return checked;
  });
}

/** Shows the new settings at once: the sign-ins, which come with the refresh, may take seconds. */
async function applySettings(service = modelState.service): Promise<void> {
  modelState.service = service;
  redrawModels();
  await refreshModels();
}

async function saveKey(): Promise<void> {
  const field = $<HTMLInputElement>('railKey');
  const key = field.value.trim();
  if (!key) {
    const isStored = modelState.service?.configured;
    showToast(isStored ? 'La clave guardada se conserva.' : 'Aún no hay ninguna clave guardada: pega la tuya.');
    return;
  }
  const button = $<HTMLButtonElement>('railSaveKey');
  const answer = await disabledDuring(button, () => outside.api.subscriptionsSetKey(key));
  field.value = '';
  if (!answer?.ok) {
    showToast(`No se pudo guardar la clave: ${answer?.error || 'error'}`, waits.signInNotice);
    return;
  }
  forgetConnection();
  showToast('Clave guardada.');
  await applySettings(answer);
}

async function switchService(): Promise<void> {
  const control = $<HTMLInputElement>('railServiceSwitch');
  await applySettings(await disabledDuring(control, () => outside.api.subscriptionsSetEnabled(control.checked)));
}

/** Unfolds the service's card where the service is in use, and folds it elsewhere. */
export function unfoldServiceInUse(): void {
  $<HTMLDetailsElement>('railService').open = isServiceInUse();
}

export function startService(): void {
  $('railServiceName').textContent = `API de ${SERVICE}`;
  $('railServiceHelp').textContent = HELP;
  $('railServiceForm').addEventListener('submit', (event) => {
    event.preventDefault();
    void saveKey();
  });
  $('railProbe').addEventListener('click', () => void probe());
  $('railServiceSwitch').addEventListener('change', () => void switchService());
}
