// The three roads of a card: to its own agent, to a new one, and to the manager.
import { attemptAsync } from '../../base/answer.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { Attachment } from '../../chat/records.ts';
import { titleOf } from '../../conversations/actions/listing.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ConversationIndexEntry } from '../../conversations/records.ts';
import type { SendResult } from '../../turns/runner/parts.ts';
import type { Workspace } from '../../workspaces/records.ts';
import type { CardPorts } from '../ports.ts';
import type { Attempts, CardDeliveryAttempt, Deliverer } from './attempts.ts';
import { hasTask } from './left.ts';
import { homeOf, isNamed, kbBestWorkspaceFor, placeOf } from './matching.ts';
import { kbTaskText, managerTaskText, type TaskTexts } from './task-text.ts';

/** How many blank panels are tried. The user may take each that was meant for the card. */
const CLAIMS = 3;

interface Letter {
  textOf?(card: KanbanCard, texts: TaskTexts): string;
  pictures: Attachment[];
  /** Whether the panel is still the right one. */
  guard(): boolean;
  /** Called when the chat has the task, before its turn begins. */
  entered?(): void;
}

export interface Deliverers {
  kbRunCardOnAgent: Deliverer;
  kbRunCardOnNewAgent: Deliverer;
  kbRunZuvGroup: Deliverer;
  /** Gives the card to this chat from now on. */
  bindTo(card: KanbanCard, chat: ConversationIndexEntry, home: Workspace | undefined): void;
}

export function createDeliverers(ports: CardPorts, { kbIntentoVigente }: Attempts): Deliverers {
  const { agents, attachDelete, board, chats, kbCardAttachments, kbFilePaths, runner, spaces } = ports;
  const texts: TaskTexts = { kbLines: board.kbLines, kbFilePaths };

  const chatOf = (convId: string | null) => chats.index()?.find(({ id }) => id === convId);

  function bindTo(card: KanbanCard, chat: ConversationIndexEntry, home: Workspace | undefined): void {
    Object.assign(card, { agentConvId: chat.id, agentTitle: titleOf(chat) });
    if (home) Object.assign(card, { workspaceId: home.id, workspaceName: home.name });
    board.save();
    board.repaint();
  }

  /** Sends the task with copies of the card's pictures. When nothing was sent, nobody else would ever delete them. */
  async function withPictures(
    attempt: CardDeliveryAttempt,
    send: (pictures: Attachment[]) => Promise<boolean>,
  ): Promise<boolean> {
    const card = kbIntentoVigente(attempt);
    if (!card) return false;
    const pictures = (await attemptAsync(() => kbCardAttachments(card))) ?? [];
    const isSent = (await attemptAsync(() => send(pictures))) === true;
    if (!isSent && !attempt.entregada)
      for (const { path } of pictures) void attemptAsync(async () => attachDelete(path));
    return isSent;
  }

  /** Whether the chat has the task already, so that there is nothing left to send. */
  function isThere(host: ChatHost, attempt: CardDeliveryAttempt): boolean {
    const card = attempt.isUnseen && kbIntentoVigente(attempt);
    if (card && hasTask(host, card)) attempt.entregada = host;
    return attempt.entregada !== undefined;
  }

  /** Sends a card's task to the chat. Nothing when the attempt was overtaken: then the stop of the chat stays, too. */
  async function hand(host: ChatHost, attempt: CardDeliveryAttempt, letter: Letter): Promise<SendResult | undefined> {
    if (!kbIntentoVigente(attempt)) return undefined;
    const { textOf = kbTaskText, pictures, guard, entered } = letter;
    // ▶ is the user's own act. The panel may have got another chat meanwhile, whose stop stays.
    if (host.keys().turn && guard()) await attemptAsync(() => runner.stops.clearUserStoppedDurably(host));
    const card = kbIntentoVigente(attempt);
    if (!card) return undefined;
    return runner.queue.sendInjectedMessage(host, textOf(card, texts), {
      attachments: pictures,
      kbCard: card.id,
      // As the text has it: the chat may still be opening.
      kbCardSnap: board.kbSnapOf(card.id),
      guard: () => Boolean(kbIntentoVigente(attempt)) && guard(),
      entered() {
        attempt.entregada = host;
        entered?.();
      },
    });
  }

  return {
    bindTo,

    async kbRunCardOnAgent(attempt) {
      const card = kbIntentoVigente(attempt);
      const chat = card && chatOf(card.agentConvId);
      if (!chat) return false;
      const place = placeOf(card, chat, spaces.list());
      const host = place === null ? undefined : await agents.open(chat.id, place?.id);
      if (!host) return false;
      if (isThere(host, attempt)) return true;
      const guard = () => host.panel.convId === chat.id;
      return withPictures(attempt, async (pictures) => Boolean((await hand(host, attempt, { pictures, guard }))?.sent));
    },

    async kbRunCardOnNewAgent(attempt) {
      const card = kbIntentoVigente(attempt);
      const wsId = card && kbBestWorkspaceFor(card, spaces)?.id;
      if (!wsId || !(await agents.hasFolder(wsId))) return false;
      return withPictures(attempt, async (pictures) => {
        for (let claims = 0; claims < CLAIMS && kbIntentoVigente(attempt); claims++) {
          const claim = agents.claim(wsId, isNamed(card.title) ? card.title : board.kbText(card.content) || card.title);
          if (!claim) return false;
          attempt.alCaducar = claim.release;
          const { host } = claim;
          const entered = () => {
            const mine = kbIntentoVigente(attempt);
            const chat = chatOf(host.panel.convId);
            if (mine && chat) bindTo(mine, chat, homeOf(chat, spaces.list(), wsId));
          };
          const result = await hand(host, attempt, { pictures, guard: claim.holds, entered }).finally(claim.release);
          if (result?.sent) return true;
          if (result?.reason !== 'delivery_claim_lost') return false;
        }
        return false;
      });
    },

    async kbRunZuvGroup(attempt) {
      const host = chats.manager();
      if (!host) return false;
      return withPictures(attempt, async (pictures) => {
        const letter = { textOf: managerTaskText, pictures, guard: host.isCurrent };
        return Boolean((await hand(host, attempt, letter))?.sent);
      });
    },
  };
}
