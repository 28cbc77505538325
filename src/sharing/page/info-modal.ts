// Who shares a chat, and the two ways to end that.
import { attemptAsync } from '../../base/answer.ts';
import { buildHistory, chatState, repaintSharePills } from '../../conversations/page/index.ts';
import { closeModal, create, onBackdropClick, openModal, showSentence } from '../../ui/page/index.ts';
import { listOf, othersOf } from '../members.ts';
import type { ChatShareRecord } from '../records.ts';
import { whatGoesAlong } from './along-choice.ts';
import { shareElsewhere } from './marks.ts';
import { outside } from './outside.ts';
import { forget, withdraw } from './withdrawing.ts';
import { dropEndedShares } from './workspace-shares.ts';

const MODAL = 'zuvShareInfo';
const TITLE = 'Chat compartido';
const EXPLANATION =
  'Los mensajes nuevos de cualquiera de los dos aparecen en ambos chats. Si la otra persona lo borra, tu copia no ' +
  'cambia.';
const ELSEWHERE = 'Sus mensajes van y vienen a través de otro equipo tuyo. Allí ves quién lo comparte.';
const [STOP, REVOKE, REVOKING, CLOSE] = [
  'Dejar de compartir (sólo para mí)',
  'Retirarlo para todos',
  'Retirando…',
  'Cerrar',
];
const WITHDRAWN = 'Compartido retirado';
const STOPPED = 'Ya no se sincroniza en este equipo';
const NOT_ENDED = 'No se pudo dejar de compartir';
const STILL = 'Sigue compartido.';
const UNSAVED = '⚠ No he podido guardarlo: al reiniciar, el chat puede volver a sincronizarse.';

const DAY_AND_TIME = { dateStyle: 'medium', timeStyle: 'short' } as const;

function end(convId: string, record: ChatShareRecord, text: string): void {
  const isSaved = forget(convId, record);
  dropEndedShares();
  repaintSharePills();
  buildHistory();
  // The pill that had the focus is gone.
  if (document.activeElement === document.body) chatState.activePanel?.input.focus();
  showSentence(isSaved ? text : UNSAVED);
}

const fact = (label: string, value: string) =>
  create('p', { className: 'oc-body' }, `${label} `, create('b', {}, value || '—'));

export function shareInfoModal(convId: string): void {
  const known = outside.book.of(convId);
  const record = known ?? shareElsewhere(convId);
  if (!record || document.getElementById(MODAL)) return;
  const { shareId, at, rev, owner } = record;
  const error = create('p', { className: 'oc-err', role: 'alert' });
  const stop = create('button', { id: 'shStop', type: 'button', className: 'btn' }, STOP);
  const revoke = create('button', { id: 'shRevoke', type: 'button', className: 'btn danger' }, REVOKE);
  const leave = create('button', { id: 'shiClose', type: 'button', className: 'oc-close' }, CLOSE);
  const card = create(
    'div',
    { className: 'oc-card', role: 'dialog', ariaModal: 'true', ariaLabel: TITLE },
    create('h2', { className: 'oc-title' }, TITLE),
    ...(known
      ? [
          fact('Compartido con:', listOf(othersOf(record))),
          fact('Última sincronización:', at ? new Date(at).toLocaleString('es-ES', DAY_AND_TIME) : ''),
          fact('Versión:', String(rev || 1)),
        ]
      : []),
    create('p', { className: 'oc-body' }, known ? EXPLANATION : ELSEWHERE),
    ...(known?.owner ? [whatGoesAlong(record, error)] : []),
    error,
    ...(known ? [stop] : []),
    ...(owner ? [revoke] : []),
    leave,
  );
  const layer = create('div', { id: MODAL, className: 'zuv-oc-modal' }, card);

  function close(): void {
    closeModal(layer);
    layer.remove();
  }

  function setBusy(isBusy: boolean): void {
    // A disabled button loses the focus.
    leave.focus();
    stop.disabled = isBusy;
    revoke.disabled = isBusy;
    revoke.textContent = isBusy ? REVOKING : REVOKE;
  }

  stop.addEventListener('click', () => {
    void attemptAsync(() => outside.api.shareAck(shareId));
    close();
    end(convId, record, STOPPED);
  });
  revoke.addEventListener('click', async () => {
    error.textContent = '';
    setBusy(true);
    const reason = await withdraw(record);
    setBusy(false);
    const failure = `${NOT_ENDED}. ${reason} ${STILL}`;
    if (!reason) {
      if (layer.isConnected) close();
      end(convId, record, WITHDRAWN);
    } else if (layer.isConnected) error.textContent = failure;
    else showSentence(failure);
  });
  leave.addEventListener('click', close);
  onBackdropClick(layer, close);
  document.body.append(layer);
  openModal(layer, { focus: leave, onEscape: close });
}
