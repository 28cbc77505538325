// The dialog in which the user shares a chat.
import { titleOf } from '../../conversations/actions/listing.ts';
import { buildHistory, type ChatPanel, convOf, repaintSharePills } from '../../conversations/page/index.ts';
import { shortName } from '../../ui/names.ts';
import { create, readyShareService, showToast } from '../../ui/page/index.ts';
import { panelFolder } from '../../workspaces/page/index.ts';
import { SHARE_MAX_MSGS } from '../chats/messages.ts';
import { bothAllow, wordsAlong } from '../chats/owner-context.ts';
import { inOneSentence, listOf, othersOf } from '../members.ts';
import type { ChatShareRecord } from '../records.ts';
import { alongTicks } from './along-ticks.ts';
import { isShared } from './marks.ts';
import { outside } from './outside.ts';
import { sendChat } from './sending.ts';
import { shareDialog } from './share-dialog.ts';
import { reasonOf } from './texts.ts';

const NOT_SAVED = 'Este chat aún no se ha guardado.';

const bold = (text: string | number) => create('b', {}, String(text));

/** Tells what somebody gets who comes to a chat that is shared already: all that the others have. */
function whatIsThere(record: ChatShareRecord | null): string {
  const all = 'Todos leerán en el chat que ha entrado.';
  // What the user has taken out goes before anybody comes.
  const { goesAlong, held = goesAlong } = record?.owner ? record : {};
  if (!held) return `La otra persona recibe también las instrucciones y reglas que vayan con él. ${all}`;
  const words = wordsAlong(bothAllow(held, goesAlong ?? held));
  if (words.length === 0) return `La otra persona lee también lo anterior. ${all}`;
  return `La otra persona recibe también ${inOneSentence(words)}, como los demás: se cambia en «↔ compartido». ${all}`;
}

export async function shareModal(panel: ChatPanel): Promise<void> {
  // By the time of the answer, the panel may show another chat.
  const chat = convOf(panel.convId);
  if (!chat) return showToast(NOT_SAVED);
  const isLong = panel.history.length > SHARE_MAX_MSGS;
  const folder = chat.folder ?? panelFolder(panel) ?? null;
  const service = await readyShareService(outside.api);
  if (!service) return;
  const record = outside.book.of(chat.id);
  const others = record ? othersOf(record) : [];
  // What went along came from where the chat was then. Its new place has instructions of its own.
  const srcFolder = record ? (record.srcFolder ?? null) : folder;
  const ticks = isShared(chat.id) ? undefined : alongTicks(srcFolder);
  shareDialog({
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
      ticks?.element ?? [whatIsThere(record)],
    ],
    service: service.name,
    async send(email) {
      const sent = await sendChat({ chat, srcFolder, along: ticks?.chosen(), email, service });
      if (!sent.ok) return reasonOf(sent.error, service.name) ?? `No se pudo compartir (${sent.error || 'error'}).`;
      repaintSharePills();
      buildHistory();
      showToast(`Compartido con ${shortName(sent.to)}`);
      void outside.share.shareSyncNow();
    },
  });
}
