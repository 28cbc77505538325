// The dialog in which the user shares a chat.
import { titleOf } from '../../conversations/actions/listing.ts';
import { buildHistory, type ChatPanel, convOf, repaintSharePills } from '../../conversations/page/index.ts';
import { shortName } from '../../ui/names.ts';
import { addressDialog, create, readyShareService, showToast } from '../../ui/page/index.ts';
import { panelFolder } from '../../workspaces/page/index.ts';
import { SHARE_MAX_MSGS } from '../chats/messages.ts';
import { listOf, othersOf } from './members.ts';
import { outside } from './outside.ts';
import { sendChat } from './sending.ts';
import { reasonOf } from './texts.ts';

const NOT_SAVED = 'Este chat aún no se ha guardado.';

const bold = (text: string | number) => create('b', {}, String(text));

export async function shareModal(panel: ChatPanel): Promise<void> {
  // By the time of the answer, the panel may show another chat.
  const chat = convOf(panel.convId);
  if (!chat) return showToast(NOT_SAVED);
  const isLong = panel.history.length > SHARE_MAX_MSGS;
  const srcFolder = chat.folder ?? panelFolder(panel) ?? null;
  const service = await readyShareService(outside.api);
  if (!service) return;
  const record = outside.book.of(chat.id);
  const others = record ? othersOf(record) : [];
  addressDialog({
    layer: 'zuvShareModal',
    title: 'Compartir agente/contexto',
    body: [
      [
        'Se creará una copia de ',
        bold(shortName(titleOf(chat)) || 'este chat'),
        ' en el historial de la otra persona, y los dos chats quedarán sincronizados.',
      ],
      ...(isLong
        ? [
            [
              'Es un chat muy largo: viajarán los ',
              bold(SHARE_MAX_MSGS),
              ' mensajes más recientes (lo nuevo se sincroniza siempre).',
            ],
          ]
        : []),
      ...(others.length > 0 ? [['Ya está compartido con: ', bold(listOf(others))]] : []),
    ],
    service: service.name,
    ids: { email: 'shEmail', error: 'shErr', go: 'shGo', close: 'shClose' },
    go: 'Compartir',
    busy: 'Compartiendo…',
    async send(email) {
      const sent = await sendChat({ chat, srcFolder, email, service });
      if (!sent.ok) return reasonOf(sent.error, service.name) ?? `No se pudo compartir (${sent.error || 'error'}).`;
      repaintSharePills();
      buildHistory();
      showToast(`Compartido con ${shortName(sent.to)}`);
      void outside.share.shareSyncNow();
    },
  });
}
