import { attemptAsync } from '../base/answer.ts';
import type { KanbanCard } from '../board/records.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { ChatMessage } from '../conversations/records.ts';
import type { CardLines } from './ports.ts';

export interface SavedReply {
  message: ChatMessage;
  /** The key of its done line, if it has one. */
  line: string | undefined;
  /** The line asks for a review of the turn's cards. */
  isParked: boolean;
}

/** Saves replies with their done lines. A card shows a line only once the chat that holds it is on disk. */
export function createLineSave({ cardLines }: { cardLines: CardLines }) {
  /** How to save the line, or the whole chat without one, as long as the panel shows this chat. */
  function saverOf(host: ChatHost, line: string | undefined): () => Promise<boolean> {
    const { turn } = host.keys();
    const history = host.history();
    const isThere = () => host.isCurrent() && host.keys().turn === turn && host.history() === history;
    return async () => isThere() && (await (line ? host.saveProven({ line }) : host.save()));
  }

  async function save(host: ChatHost, { message, line, isParked }: SavedReply): Promise<void> {
    const { queue } = host.keys();
    const trySave = saverOf(host, line);
    const isSaved = (await trySave()) || (await trySave());
    if (!line) return;
    if (isSaved) cardLines.kbConfirmaLineaDeTarjetas(line);
    else if (isParked && cardLines.lineaSinGuardar(message, line) > 0) host.panel._lineaEspera = queue;
    else cardLines.reintentaGuardarLinea(line, message);
  }

  /** Begins a save at once. The chat's queue waits for it and for those before it. */
  return function saveReply(host: ChatHost, reply: SavedReply): void {
    const earlier = host.panel._lineaEnVuelo;
    const own = attemptAsync(() => save(host, reply));
    host.panel._lineaEnVuelo = attemptAsync(async () => {
      await earlier;
      await own;
    });
  };
}

/** Has the card show the text, and its line once that is known to be on disk. */
export function tieToLine(card: KanbanCard, text: string, line: string, now: number): void {
  const { rk: _old, ...answer } = card.doneAnswer ?? {};
  card.doneAnswer = { ...answer, text, exec: card.executionId ?? null, rkPend: line, rkPendAt: now };
}
