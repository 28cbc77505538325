// Whom the user shares credentials with.
import { messageOf } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { closeModal, create, onBackdropClick, openModal, showToast } from '../../../ui/page/index.ts';
import type { VaultShareScope } from '../../channels.ts';
import { shareFailure } from '../../share-failures.ts';
import { outside } from '../outside.ts';
import { shortName } from './shares.ts';

const MODAL = 'zuvVShareModal';

const TITLE = 'Compartir credenciales';
const EXPLANATION =
  '. La otra persona las vera en su boveda al momento, con la pildora azul, y su agente podra usarlas sin verlas. Si ' +
  'cualquiera de los dos anade o cambia una credencial, el otro la recibe.';
const EMAIL_HINT = 'Su correo en el servicio para compartir';
const NO_EMAIL = 'Escribe un correo válido del servicio para compartir.';
const [SHARE, SHARING, CANCEL] = ['Compartir', 'Compartiendo…', 'Cancelar'];
const WAITING = `Compartición guardada: se entregará cuando esa persona actualice ${APP_NAME} y se conecte.`;

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

const bold = (name: string) => create('b', {}, shortName(name));

const subjectOf = (scope: VaultShareScope): (Node | string)[] =>
  scope.kind === 'project'
    ? ['el espacio de trabajo ', bold(scope.project)]
    : ['la credencial ', bold(scope.name), ' de ', bold(scope.project)];

/** `onShared` runs once something new is shared. */
export function vaultShareModal(scope: VaultShareScope, onShared: () => void): void {
  if (document.getElementById(MODAL)) return;
  const email = create('input', {
    id: 'vshEmail',
    type: 'text',
    inputMode: 'email',
    className: 'oc-key',
    placeholder: EMAIL_HINT,
    ariaLabel: EMAIL_HINT,
    autocomplete: 'off',
    spellcheck: false,
  });
  const error = create('p', { id: 'vshErr', className: 'oc-err', role: 'alert' });
  const go = create('button', { id: 'vshGo', type: 'button', className: 'oc-connect' }, SHARE);
  const cancel = create('button', { id: 'vshClose', type: 'button', className: 'oc-close' }, CANCEL);
  const card = create(
    'div',
    { className: 'oc-card', role: 'dialog', ariaModal: 'true', ariaLabel: TITLE },
    create('h2', { className: 'oc-title' }, TITLE),
    create('p', { className: 'oc-body' }, 'Vas a compartir ', ...subjectOf(scope), EXPLANATION),
    email,
    error,
    go,
    cancel,
  );
  const layer = create('div', { id: MODAL, className: 'zuv-oc-modal' }, card);

  function close(): void {
    closeModal(layer);
    layer.remove();
  }

  function setBusy(isBusy: boolean): void {
    go.disabled = isBusy;
    go.textContent = isBusy ? SHARING : SHARE;
  }

  function fail(text: string): void {
    if (layer.isConnected) error.textContent = text;
    else showToast(text);
  }

  async function share(): Promise<void> {
    const to = email.value.trim();
    error.textContent = '';
    // The button would lose the focus as soon as it is disabled.
    email.focus();
    if (!EMAIL.test(to)) return fail(NO_EMAIL);
    setBusy(true);
    const answer = await outside.api
      .vaultShare(to, scope)
      .catch((failure: unknown) => ({ ok: false as const, error: messageOf(failure) }));
    setBusy(false);
    if (!answer.ok) return fail(shareFailure(answer.error));
    close();
    showToast(answer.awaitingPeer ? WAITING : `Credenciales compartidas con ${answer.to || to}`);
    onShared();
  }

  go.addEventListener('click', share);
  email.addEventListener('keydown', ({ key, isComposing }) => {
    if (key === 'Enter' && !isComposing && !go.disabled) void share();
  });
  cancel.addEventListener('click', close);
  onBackdropClick(layer, close);
  document.body.append(layer);
  openModal(layer, { focus: email, onEscape: close });
}
