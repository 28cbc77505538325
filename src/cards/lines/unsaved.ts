// Done lines that could not be saved with their chat. Those of cards are written anew, the others are tried again.
import { attempt, attemptAsync } from '../../base/answer.ts';
import { MINUTE } from '../../base/durations.ts';
import { allCards } from '../../board/live/general.ts';
import {
  aplicaLinea,
  apuntaLineaPendiente,
  fotoLinea,
  type PendingLine,
  quitaLineaPendiente,
} from '../../conversations/record/pending-lines.ts';
import { chatOfKey } from '../../outcome/review-store.ts';
import type { ReviewLines } from '../parts.ts';
import type { CardPorts } from '../ports.ts';

const SOON = 5000;
const SOON_TRIES = 12;

export function createUnsavedLines(ports: CardPorts): Pick<ReviewLines, 'lineaSinGuardar' | 'reintentaGuardarLinea'> {
  const { board, chats, clock, live, storage } = ports;

  const holderOf = (chat: string) => chats.all().find((host) => host.isCurrent() && host.keys().doneLine === chat);

  const isDeleted = (chat: string) => chats.isWhole() && (chats.index() ?? []).every(({ id }) => id !== chat);

  /** Saves a line with its chat. True when there is nothing left to save. */
  async function save(chat: string, line: PendingLine): Promise<boolean> {
    const host = holderOf(chat);
    if (!host) {
      // Else the note brings the line back when the chat is opened again.
      if (isDeleted(chat)) quitaLineaPendiente(storage, chat, line.rk);
      return true;
    }
    if (host.panel._hydrating) return false;
    const history = host.history();
    const isThere = history.some(({ appRk }) => appRk === line.rk);
    if (aplicaLinea(history, line.rk, line)) {
      const reply = isThere ? undefined : history.findLast(({ appRk }) => appRk === line.rk);
      if (reply) attempt(() => host.drawLines(reply));
      if (!(await host.saveProven({ line: line.rk }))) return false;
      ports.kbConfirmaLineaDeTarjetas(line.rk);
    }
    quitaLineaPendiente(storage, chat, line.rk);
    return true;
  }

  function saveLater(chat: string, line: PendingLine, tries = 0): void {
    clock.after(tries < SOON_TRIES ? SOON : MINUTE, async () => {
      if (!(await attemptAsync(() => save(chat, line)))) saveLater(chat, line, tries + 1);
    });
  }

  return {
    lineaSinGuardar(message, lineKey) {
      const waiting = allCards(live.KB).filter(({ doneAnswer }) => doneAnswer?.rkPend === lineKey);
      if (waiting.length === 0) return 0;
      for (const card of waiting) {
        delete card.doneAnswer?.rkPend;
        delete card.doneAnswer?.rkPendAt;
        card.lineaRevisarPendiente = true;
      }
      if (message.appRk === lineKey) {
        delete message.appRk;
        delete message.appSummary;
        const holder = holderOf(chatOfKey(lineKey));
        attempt(() => holder?.drawLines(message));
      }
      board.save();
      return waiting.length;
    },

    // The panel may have another chat by now, so the line tells whose it is.
    reintentaGuardarLinea(lineKey, message) {
      const chat = chatOfKey(lineKey);
      if (!chat || message.appRk !== lineKey) return;
      const line = fotoLinea(lineKey, message);
      // The manager's chat is never closed.
      if (chat !== chats.manager()?.keys().doneLine) apuntaLineaPendiente(storage, chat, line);
      saveLater(chat, line);
    },
  };
}
