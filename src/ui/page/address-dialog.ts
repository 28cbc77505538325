import type { Api } from '../../bridge/api.ts';
import { create } from './elements.ts';
import { closeModal, onBackdropClick, openModal } from './modal.ts';
import { showSentence } from './toast.ts';

export interface AddressQuestion {
  /** The id of the dialog's layer. It is open once at most. */
  layer: string;
  title: string;
  /** The paragraphs, and what else stands between them. Texts stay texts, whoever wrote them. */
  body: ((Node | string)[] | HTMLElement)[];
  /** The name of the service where that person has an address. */
  service: string;
  ids: { email: string; error: string; go: string; close: string };
  /** The button that sends, at rest and while `send` runs. */
  go: string;
  busy: string;
  /**
   * Sends. It answers what the user reads when that failed, and nothing when the dialog may close. Never rejects.
   * `isOpen`: false once the user has closed the dialog, so that nothing more is to be sent.
   */
  send(email: string, isOpen: () => boolean): Promise<string | undefined>;
}

const CANCEL = 'Cancelar';
const hintFor = (service: string) => `Email de ${service} de la otra persona`;
const noAddress = (service: string) => `Escribe un email válido de ${service}.`;

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** The service, which never changes while the application runs. */
let known: Awaited<ReturnType<Api['shareService']>> | undefined;

/** Asks for the service before a dialog needs it: what the user types at once must not land in the chat behind. */
export async function learnShareService(api: Pick<Api, 'shareService'>) {
  known ??= await api.shareService();
  return known;
}

/** The service where these people have their addresses. Nothing when a setting is missing: the user reads which. */
export async function readyShareService(api: Pick<Api, 'shareService'>) {
  const service = await learnShareService(api);
  if (!service.missing) return service;
  showSentence(service.missing);
}

/** Asks for another person's e-mail address, to share something with them. */
export function addressDialog({ layer: id, title, body, service, ids, ...options }: AddressQuestion): void {
  if (document.getElementById(id)) return;
  const hint = hintFor(service);
  const email = create('input', {
    id: ids.email,
    type: 'text',
    inputMode: 'email',
    className: 'oc-key',
    placeholder: hint,
    ariaLabel: hint,
    autocomplete: 'off',
    spellcheck: false,
  });
  const error = create('p', { id: ids.error, className: 'oc-err', role: 'alert' });
  const go = create('button', { id: ids.go, type: 'button', className: 'oc-connect' }, options.go);
  const cancel = create('button', { id: ids.close, type: 'button', className: 'oc-close' }, CANCEL);
  const card = create(
    'div',
    { className: 'oc-card', role: 'dialog', ariaModal: 'true', ariaLabel: title },
    create('h2', { className: 'oc-title' }, title),
    ...body.map((part) => (Array.isArray(part) ? create('p', { className: 'oc-body' }, ...part) : part)),
    email,
    error,
    go,
    cancel,
  );
  const layer = create('div', { id, className: 'zuv-oc-modal' }, card);

  function close(): void {
    closeModal(layer);
    layer.remove();
  }

  function setBusy(isBusy: boolean): void {
    go.disabled = isBusy;
    go.textContent = isBusy ? options.busy : options.go;
  }

  function fail(text: string): void {
    if (layer.isConnected) error.textContent = text;
    else showSentence(`${title}: ${text}`);
  }

  async function send(): Promise<void> {
    const to = email.value.trim();
    error.textContent = '';
    // The button would lose the focus as soon as it is disabled.
    email.focus();
    if (!EMAIL.test(to)) return fail(noAddress(service));
    setBusy(true);
    const failure = await options.send(to, () => layer.isConnected);
    setBusy(false);
    if (failure) fail(failure);
    else if (layer.isConnected) close();
  }

  go.addEventListener('click', send);
  email.addEventListener('keydown', ({ key, isComposing }) => {
    if (key === 'Enter' && !isComposing && !go.disabled) void send();
  });
  cancel.addEventListener('click', close);
  onBackdropClick(layer, close);
  document.body.append(layer);
  openModal(layer, { focus: email, onEscape: close });
}
